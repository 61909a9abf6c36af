#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/core/services/Service.h"
#include "foundation/network/bandwidth/BandwidthRules.h"
#include "foundation/network/repository/Credentials.h"

namespace tarvel::client {

// A service on another machine. After an error it waits, and tells why: nothing it does talks to the server then.
class ServiceRemote : public Service {
public:
    ServiceRemote(ServiceKey service_key, ServiceType service_type, std::string name,
                  const SerialisableDictionary& dictionary);

    repository::Credentials GetCredentials() const;
    void SetCredentials(repository::Credentials credentials);
    std::string GetBaseURL() const;  // "https://host:port/"

    // Blocks requests for this many seconds, by default for the service type's error wait period. A longer running
    // delay is kept.
    void DelayFutureRequests(std::string reason, std::optional<int64_t> duration = std::nullopt);

    // Does so with the text of the error that is being handled. A connection that broke may soon work again, so that
    // delay is a short one; a changed certificate stays until the user has seen it.
    void DelayAfterError();

    using Service::CheckFunctional;
    void CheckFunctional(Tests tests) const override;

    // These report the network engine's usage counts. They are empty without an engine.
    std::string GetBandwidthCurrentMonthSummary() const;
    std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples() const;

protected:
    static constexpr int64_t SHORT_DELAY = 300;

    SerialisableDictionary CollectSettings() const override REQUIRES(lock_);
    virtual int64_t GetErrorWaitPeriod() const REQUIRES(lock_);

    // Whether this time is still to come. One further ahead than anything is put off was set by a clock that was wrong.
    static bool IsAhead(int64_t timestamp);

    void ClearDelay() REQUIRES(lock_);
    ServiceNetwork* GetNetwork() const EXCLUDES(lock_);

private:
    // The object is immutable and shared; a change replaces the pointer.
    std::shared_ptr<const repository::Credentials> credentials_ GUARDED_BY(lock_);
    std::string no_requests_reason_ GUARDED_BY(lock_);
    int64_t no_requests_until_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

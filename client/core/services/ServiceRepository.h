#pragma once

#include <memory>
#include <string>

#include "client/core/services/ServiceRestricted.h"
#include "foundation/network/repository/Metadata.h"

namespace tarvel::client {

// A tag or file repository: what the client knows of its updates, and whether the user paused it. RepositorySync does
// the downloading and processing.
class ServiceRepository : public ServiceRestricted {
public:
    ServiceRepository(ServiceKey service_key, ServiceType service_type, std::string name,
                      const SerialisableDictionary& dictionary);

    std::shared_ptr<repository::Metadata> GetMetadata() const;

    // Forgets the metadata, the account and any delay. RepositorySync::Reset also resets the database.
    void ForgetSynchronisation();

    bool IsPaused() const;
    void PausePlay();
    void Pause();

    bool CanSyncDownload() const { return IsFunctional(); }
    bool CanSyncProcess() const {  // needs no server
        return IsFunctional({.external_communication = false, .bandwidth = false, .account = false});
    }

    // A repository is not functional while it is paused, or while all repositories are.
    using ServiceRestricted::CheckFunctional;
    void CheckFunctional(Tests tests) const override;

protected:
    SerialisableDictionary CollectSettings() const override REQUIRES(lock_);

private:
    std::shared_ptr<repository::Metadata> metadata_ GUARDED_BY(lock_);
    bool paused_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

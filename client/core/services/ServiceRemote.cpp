#include "client/core/services/ServiceRemote.h"

#include <fmt/format.h>

#include "client/core/services/ServiceNetwork.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

ServiceRemote::ServiceRemote(ServiceKey service_key, ServiceType service_type, std::string name,
                             const SerialisableDictionary& dictionary)
    : Service(std::move(service_key), service_type, std::move(name), dictionary),
      // A copy: whoever made the dictionary may change its own.
      credentials_(std::make_shared<repository::Credentials>(*dictionary.Get<repository::Credentials>("credentials"))),
      no_requests_reason_(dictionary.Get<std::string>("no_requests_reason")),
      no_requests_until_(dictionary.Get<int64_t>("no_requests_until")) {}

repository::Credentials ServiceRemote::GetCredentials() const {
    Lock lock(lock_);
    return *credentials_;
}

void ServiceRemote::SetCredentials(repository::Credentials credentials) {
    {
        Lock lock(lock_);
        credentials_ = std::make_shared<repository::Credentials>(std::move(credentials));
        MarkDirty();
    }
    PublishUpdated();
}

std::string ServiceRemote::GetBaseURL() const {
    Lock lock(lock_);
    return fmt::format("https://{}:{}/", credentials_->GetHost(), credentials_->GetPort());
}

void ServiceRemote::DelayFutureRequests(std::string reason, std::optional<int64_t> duration) {
    {
        Lock lock(lock_);
        int64_t until = GetNow() + duration.value_or(GetErrorWaitPeriod());
        if (until > no_requests_until_ || !IsAhead(no_requests_until_)) {
            no_requests_reason_ = reason.empty() ? "unknown error" : std::move(reason);
            no_requests_until_ = until;
        }
        MarkDirty();
    }
    PublishUpdated();
}

void ServiceRemote::DelayAfterError() {
    std::optional<int64_t> duration;
    try {
        throw;
    } catch (const CertificateChangedException&) {
    } catch (const NetworkInfrastructureException&) {
        duration = SHORT_DELAY;
    } catch (const ServerException&) {
        duration = SHORT_DELAY;     // its disk may have been full for a moment
    } catch (const DBException&) {  // a full disk may soon have room
        duration = SHORT_DELAY;
    } catch (const std::system_error&) {
        duration = SHORT_DELAY;
    } catch (const DirectoryMissingException&) {  // a drive may soon be back
        duration = SHORT_DELAY;
    } catch (const FileMissingException&) {
        duration = SHORT_DELAY;
    } catch (...) {
    }
    DelayFutureRequests(DescribeError().text, duration);
}

void ServiceRemote::CheckFunctional(Tests tests) const {
    if (!tests.external_communication) return;
    {
        Lock lock(lock_);
        if (IsAhead(no_requests_until_)) {
            throw InsufficientCredentialsException(fmt::format("{} - next request {}", no_requests_reason_,
                                                               TimestampToPrettyTimeDelta(no_requests_until_)));
        }
    }
    ServiceNetwork* network = GetNetwork();
    if (tests.bandwidth && network && !network->CanDoWork(GetServiceKey(), 60)) {
        throw BandwidthException("bandwidth exceeded");
    }
}

std::string ServiceRemote::GetBandwidthCurrentMonthSummary() const {
    ServiceNetwork* network = GetNetwork();
    return network ? network->GetBandwidthCurrentMonthSummary(GetServiceKey()) : "";
}

std::vector<BandwidthGauge> ServiceRemote::GetBandwidthStringsAndGaugeTuples() const {
    ServiceNetwork* network = GetNetwork();
    return network ? network->GetBandwidthStringsAndGaugeTuples(GetServiceKey()) : std::vector<BandwidthGauge>();
}

SerialisableDictionary ServiceRemote::CollectSettings() const {
    SerialisableDictionary dictionary = Service::CollectSettings();
    dictionary.Set("credentials", std::make_shared<repository::Credentials>(*credentials_));
    dictionary.Set("no_requests_reason", no_requests_reason_);
    dictionary.Set("no_requests_until", no_requests_until_);
    return dictionary;
}

int64_t ServiceRemote::GetErrorWaitPeriod() const {
    return 4 * 3600;
}

bool ServiceRemote::IsAhead(int64_t timestamp) {
    constexpr int64_t LONGEST_WAIT = 11 * UPDATE_DURATION;
    return !TimeHasPassed(timestamp) && timestamp < GetNow() + LONGEST_WAIT;
}

void ServiceRemote::ClearDelay() {
    no_requests_reason_.clear();
    no_requests_until_ = 0;
}

ServiceNetwork* ServiceRemote::GetNetwork() const {
    auto surroundings = GetSurroundings();
    return surroundings ? surroundings->network.load() : nullptr;
}

}  // namespace tarvel::client

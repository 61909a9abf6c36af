#include "client/core/services/ServiceRepository.h"

#include "client/core/Topics.h"
#include "client/core/jobs/DaemonHold.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

ServiceRepository::ServiceRepository(ServiceKey service_key, ServiceType service_type, std::string name,
                                     const SerialisableDictionary& dictionary)
    : ServiceRestricted(std::move(service_key), service_type, std::move(name), dictionary),
      metadata_(dictionary.Get<repository::Metadata>("metadata")),
      paused_(dictionary.Get<bool>("paused")) {}

std::shared_ptr<repository::Metadata> ServiceRepository::GetMetadata() const {
    Lock lock(lock_);
    return metadata_;
}

bool ServiceRepository::IsPaused() const {
    Lock lock(lock_);
    return paused_;
}

void ServiceRepository::PausePlay() {
    const bool has_account = GetAccount()->IsFunctional();
    bool paused;
    {
        Lock lock(lock_);
        paused = paused_ = !paused_;
        if (!paused && !has_account) ResetAccount();  // its sync is due at once
        MarkDirty();
    }
    PublishImportantDirt();
    auto surroundings = GetSurroundings();
    if (paused || !surroundings) return;
    surroundings->publisher.pub(topic::notify_unknown_accounts);
    surroundings->publisher.pub(topic::notify_new_permissions);
}

void ServiceRepository::Pause() {
    {
        Lock lock(lock_);
        paused_ = true;
        MarkDirty();
    }
    PublishImportantDirt();
}

void ServiceRepository::ForgetSynchronisation() {
    {
        Lock lock(lock_);
        ClearDelay();
        ResetAccount();
        metadata_ = std::make_shared<repository::Metadata>();
        MarkDirty();
    }
    PublishImportantDirt();
}

void ServiceRepository::CheckFunctional(Tests tests) const {
    if (IsPaused()) throw InsufficientCredentialsException("Repository is paused!");
    auto surroundings = GetSurroundings();
    if (surroundings && (surroundings->pause_repo_sync || DaemonHold::IsHeld(DaemonHold::REPOSITORY_SYNC))) {
        throw InsufficientCredentialsException("All repositories are paused!");
    }
    ServiceRestricted::CheckFunctional(tests);
}

SerialisableDictionary ServiceRepository::CollectSettings() const {
    SerialisableDictionary dictionary = ServiceRestricted::CollectSettings();
    dictionary.Set("metadata", metadata_);
    dictionary.Set("paused", paused_);
    return dictionary;
}

}  // namespace tarvel::client

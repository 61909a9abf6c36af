#include "client/downloader/services/RepositorySync.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServiceRepository.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/RepositoryDownload.h"
#include "client/downloader/services/RepositoryProcessing.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

constexpr int64_t CAUGHT_UP_BUFFER = 14 * 86400;  // seconds

}  // namespace

std::string RepositorySync::GetPausedText(const std::string& name) {
    return fmt::format(
        "{} has been paused. When the cause is gone, press \"paused\" on its page under services->review "
        "services->remote.",
        name);
}

void RepositorySync::SynchroniseRepositories() {
    ServicesManager& services = client_.engine.client().services;
    for (const ServicePtr& service : services.GetServices({REPOSITORIES.begin(), REPOSITORIES.end()})) {
        if (IsThreadShuttingDown() || client_.legacy_options.Load()->pause_repo_sync ||
            DaemonHold::IsHeld(DaemonHold::REPOSITORY_SYNC)) {
            return;
        }
        SyncRemote(service->GetServiceKey());
        SyncProcessUpdates(service->GetServiceKey(), MAINTENANCE_IDLE);
        SleepUnlessShuttingDown(rest_);
    }
}

void RepositorySync::SyncRemote(const ServiceKey& service_key, std::optional<int64_t> stop_time) {
    Lock lock(GetState(service_key).download_lock);
    if (auto service = FindRepository(service_key)) Download(*this, *service, stop_time).Run();
}

void RepositorySync::SyncProcessUpdates(const ServiceKey& service_key, MaintenanceMode mode,
                                        std::optional<int64_t> stop_time) {
    bool has_new_files = false;
    {
        Lock lock(GetState(service_key).processing_lock);
        auto service = FindRepository(service_key);
        if (!service || !service->CanSyncProcess() || pace_.should_stop(mode, stop_time)) return;
        has_new_files =
            Processing(*this, *service, mode, stop_time).Run() && service->GetServiceType() == FILE_REPOSITORY;
    }
    if (has_new_files && mode != MAINTENANCE_SHUTDOWN) SyncRemote(service_key, stop_time);  // for their thumbnails
    try {
        SleepUnlessShuttingDown(rest_);
    } catch (const ShutdownException&) {
    }
}

bool RepositorySync::CanDoIdleShutdownWork(const ServiceKey& service_key) {
    auto service = FindRepository(service_key);
    if (!service || !service->CanSyncProcess()) return false;
    const RepositoryProgress progress = client_.db.Read(action::repository_progress, service_key);
    return progress.num_processed < progress.num_known;
}

bool RepositorySync::IsMostlyCaughtUp(const ServiceKey& service_key) {
    State& state = GetState(service_key);
    int64_t generation = 0;
    {
        Lock lock(state.lock);
        if (state.mostly_caught_up) return *state.mostly_caught_up;
        generation = state.generation;
    }
    auto service = FindRepository(service_key);
    if (!service) return false;

    const auto metadata = service->GetMetadata();
    const int64_t limit = GetNow() - CAUGHT_UP_BUFFER;
    bool caught_up = false;
    if (metadata->GetNextUpdateBegin() >= limit) {
        const auto hashes = client_.db.Read(action::repository_unprocessed_hashes, service_key);
        caught_up =
            hashes.empty() || metadata->GetEarliestTimestampForTheseHashes({hashes.begin(), hashes.end()}) > limit;
    }
    Lock lock(state.lock);
    if (state.generation == generation) state.mostly_caught_up = caught_up;
    return caught_up;
}

void RepositorySync::Reset(const ServiceKey& service_key) {
    State& state = GetState(service_key);
    ++state.waiting_resets;
    ScopeExit done([&] { --state.waiting_resets; });
    Lock download_lock(state.download_lock);
    Lock processing_lock(state.processing_lock);
    {
        // No save may store the empty metadata before the database has forgotten what it processed, or the other way
        // round.
        Lock lock(TG::dirty_object_lock);
        auto service = FindRepository(service_key);
        if (!service) return;
        service->ForgetSynchronisation();
        client_.db.WriteSynchronous(action::reset_repository, service);
        client_.engine.client().services.RefreshServices();
    }
    state.ClearCache();
    client_.publisher.pub(topic::notify_unknown_accounts);  // of the new service object
    client_.publisher.pub(topic::notify_new_siblings_data);
    client_.publisher.pub(topic::notify_new_parents);
    client_.publisher.pub(topic::notify_new_force_refresh_tags_data);  // what is pending is still there
}

RepositorySync::State& RepositorySync::GetState(const ServiceKey& service_key) {
    Lock lock(lock_);
    return states_[service_key];
}

std::shared_ptr<ServiceRepository> RepositorySync::FindRepository(const ServiceKey& service_key) const {
    try {
        return std::dynamic_pointer_cast<ServiceRepository>(client_.engine.client().services.GetService(service_key));
    } catch (const DataMissing&) {
        return nullptr;
    }
}

}  // namespace tarvel::client

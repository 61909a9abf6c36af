#include "client/controller/Maintenance.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/services/RepositorySync.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

constexpr uint64_t SMALL_DATABASE = 100'000'000;  // bytes, which are vacuumed and analysed in about a second

}  // namespace

void Maintenance::MaintainDB(MaintenanceMode mode, std::optional<int64_t> stop_time) {
    TarvelDB& db = client_.db;
    auto stop = [&] { return client_.should_stop(mode, stop_time); };
    if (stop()) return;
    db.WriteSynchronous(action::maintain_similar_files_tree, nullptr, stop_time.value_or(GetNow() + 30));
    if (stop()) return;
    if (client_.options.GetBoolean("maintain_similar_files_duplicate_pairs_during_idle")) {
        db.WriteSynchronous(
            action::maintain_similar_files_search_for_potential_duplicates,
            static_cast<int>(client_.options.GetInteger("similar_files_duplicate_pairs_search_distance")), nullptr,
            stop_time.value_or(GetNow() + 60));
        if (stop()) return;
    }
    db.WriteSynchronous(action::vacuum, mode, stop_time, false);
    if (stop()) return;
    db.WriteSynchronous(action::analyze, mode, stop_time, false);
    if (stop()) return;
    if (GetUptime() > last_service_info_cache_fatten_ + 1200) FattenServiceInfo(mode, stop_time);
}

// Reading the counts of a service makes the database keep them, so that the user need not wait for them later.
void Maintenance::FattenServiceInfo(MaintenanceMode mode, std::optional<int64_t> stop_time) {
    client_.publisher.pub(topic::splash_set_status_text, "fattening service info");
    for (const ServicePtr& service : client_.services.GetServices()) {
        client_.publisher.pub(topic::splash_set_status_subtext, service->GetName());
        try {
            client_.db.Read(action::service_info, service->GetServiceKey());
        } catch (const DBException&) {  // such as for a service that was just deleted
        }
        if (client_.should_stop(mode, stop_time)) return;
    }
    last_service_info_cache_fatten_ = GetUptime();
}

// ---- before the client ends

int64_t Maintenance::GetShutdownStopTime() const {
    return GetNow() + client_.legacy_options.Load()->idle_shutdown_max_minutes * 60;
}

std::vector<ServicePtr> Maintenance::GetRepositoriesDue() const {
    auto services = client_.services.GetServices({REPOSITORIES.begin(), REPOSITORIES.end()}, false);
    std::erase_if(services, [this](const ServicePtr& service) {
        return !client_.repositories.CanDoIdleShutdownWork(service->GetServiceKey());
    });
    return services;
}

std::vector<std::string> Maintenance::GetIdleShutdownWorkDue(int64_t stop_time) {
    std::vector<std::string> work = client_.db.Read(action::maintenance_due, stop_time);
    for (const ServicePtr& service : GetRepositoriesDue()) {
        work.push_back(fmt::format("{} repository processing", service->GetName()));
    }
    return work;
}

bool Maintenance::IsShutdownWorkQuick() const {
    return GetRepositoriesDue().empty() && client_.db.GetApproxTotalFileSize() < SMALL_DATABASE &&
           !client_.options.GetBoolean("maintain_similar_files_duplicate_pairs_during_idle");
}

bool Maintenance::DecideOnShutdownWork(const Ask& ask) {
    auto options = client_.legacy_options.Load();
    if (options->idle_shutdown == IDLE_NOT_ON_SHUTDOWN) return false;
    int64_t last_time = client_.db.Read(action::last_shutdown_work_time);
    if (!IsDueAgain(last_time, client_.options.GetInteger("shutdown_work_period"))) return false;
    auto work = GetIdleShutdownWorkDue(GetShutdownStopTime());
    if (work.empty()) return false;
    if (options->idle_shutdown == IDLE_ON_SHUTDOWN || IsShutdownWorkQuick()) return true;

    std::string question = fmt::format(
        "Is now a good time for the client to do up to {} minutes' maintenance work? (Will auto-no in 15 "
        "seconds)\n\nThe outstanding jobs appear to be:\n",
        ToHumanInt(options->idle_shutdown_max_minutes));
    for (const std::string& text : work) question += "\n" + text;
    if (ask(question)) return true;
    client_.db.WriteSynchronous(action::write_last_shutdown_work_time, GetNow());  // not asked again for a while
    return false;
}

void Maintenance::DoIdleShutdownWork() {
    const int64_t stop_time = GetShutdownStopTime();
    MaintainDB(MAINTENANCE_SHUTDOWN, stop_time);
    if (!client_.legacy_options.Load()->pause_repo_sync) {
        for (const ServicePtr& service : client_.services.GetServices({REPOSITORIES.begin(), REPOSITORIES.end()})) {
            if (TimeHasPassed(stop_time)) return;  // the work is offered again at the next exit
            client_.repositories.SyncProcessUpdates(service->GetServiceKey(), MAINTENANCE_SHUTDOWN, stop_time);
        }
    }
    client_.db.WriteSynchronous(action::write_last_shutdown_work_time, GetNow());
}

}  // namespace tarvel::client

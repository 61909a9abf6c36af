#include "server/Controller.h"

#include <csignal>
#include <semaphore.h>
#include <set>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/ServerServiceRepository.h"
#include "foundation/network/upnp/ServicesUPnPManager.h"
#include "foundation/runtime/system/RunningMarker.h"
#include "server/db/DB.h"
#include "server/http/Listeners.h"
#include "server/http/Sites.h"
#include "server/http/TarvelSessionManagerServer.h"

namespace tarvel::server {

namespace {

// A semaphore is one of the few things that a signal handler may touch.
struct StopRequests {
    sem_t count;
    std::atomic<bool> interrupted{false};  // from the keyboard
    StopRequests() { sem_init(&count, 0, 0); }

    void Await() {
        while (sem_wait(&count) != 0) {  // a signal arrived
        }
        if (interrupted.exchange(false)) Print("Received a keyboard interrupt…");
        while (sem_trywait(&count) == 0) {  // one end answers all requests
        }
    }
} stop_requests;

void CatchSignal(int number) {
    if (number == SIGINT) stop_requests.interrupted = true;
    TG::program_is_shutting_down = true;  // an upgrade of the database looks at this
    Controller::Stop();
}

std::optional<std::string> FindPortProblem(int port) {
    try {
        CheckCanListen(port);
        return std::nullopt;
    } catch (const std::system_error& error) {
        if (error.code() == std::errc::address_in_use) {
            return fmt::format("Something was already bound to port {}", port);
        }
        return fmt::format("The server cannot open port {}: {}", port, error.code().message());
    }
}

std::vector<UPnPService> GetUPnPServices(const LiveServices::List& services) {
    std::vector<UPnPService> result;
    for (const auto& service : services) {
        result.push_back({service->GetServiceType(), service->GetPort(), service->GetUPnPPort()});
    }
    return result;
}

}  // namespace

Controller::Controller(std::filesystem::path db_dir, std::string initial_registration_key)
    : TarvelController(std::move(db_dir), "server"), initial_registration_key_(std::move(initial_registration_key)) {
    TG::server_controller = this;
}

Controller::~Controller() {
    if (listeners_) listeners_->Close();
    JoinThreads();
    TG::server_controller = nullptr;
}

// ---- its life

void Controller::Run() {
    std::signal(SIGINT, CatchSignal);
    std::signal(SIGTERM, CatchSignal);
    if (!RecordRunningStart(GetDBDir(), GetName())) throw ShutdownException("Another server has just started there!");
    try {
        Start();
        Print("Initialising db…");
        InitModel();
        Print("Initialising daemons…");
        InitView();
        Print("Server is running. Press Ctrl+C to quit.");
        stop_requests.Await();
    } catch (...) {
        Exit();
        throw;
    }
    Exit();
    if (server_db_->WasTakenOver()) return;  // no failure, after which a service manager would start it again
    if (database_gave_up_) throw ShutdownException("The database gave up, so the server has ended. See above.");
}

void Controller::Exit() {
    Print("Shutting down controller…");
    Print("Shutting down daemons…");
    ShutdownView();
    try {
        SaveDirtyObjects();
    } catch (...) {
        PrintException();
    }
    Print("Shutting down db…");
    ShutdownModel();
    CleanRunningFile(GetDBDir(), GetName());
}

void Controller::Stop() {
    sem_post(&stop_requests.count);
}

void Controller::ShutdownFromServer() {
    Print("Received a server shut down request…");
    CallLater(0.5, "shut down", Stop);  // the answer to the request leaves first
}

std::unique_ptr<TarvelDB> Controller::InitDB() {
    DBSettings settings;
    settings.initial_registration_key = initial_registration_key_;
    settings.should_stop_this_work = [this](MaintenanceMode mode, int64_t stop_time) {
        return ShouldStopThisWork(mode, stop_time);
    };
    // A server without its database would refuse everybody for good. Ended, it can be started again.
    settings.gave_up = [this] {
        database_gave_up_ = true;
        Stop();
    };
    auto db = std::make_unique<DB>(publisher(), workers(), GetDBDir(), std::move(settings));
    server_db_ = db.get();
    return db;
}

void Controller::InitModel() {
    TarvelController::InitModel();
    services_.Set(Read(action::services, {}));
    services_upnp_manager_ = std::make_unique<ServicesUPnPManager>(GetUPnPServices(services_.Get()));
    server_session_manager_ = std::make_shared<TarvelSessionManagerServer>(db());
    server_session_manager_->Start(publisher());

    site_context_.reset(new SiteContext{db(), *server_session_manager_, services_, FileStore(server_db_->GetFilesDir()),
                                        [this](const AccountPtr& account) { return GetServices(account); },
                                        [this](const AccountPtr& account, const auto& edited, const auto& former) {
                                            return SetServices(account, edited, former);
                                        },
                                        [this] { ShutdownFromServer(); },
                                        [this] { return server_db_->HasFailedBackup(); }});
    auto [certificate, key] = server_db_->GetSSLPaths();
    http_server_ = std::make_unique<HttpServer>(workers());
    listeners_ = std::make_unique<Listeners>(*http_server_, HttpServer::Certificate{certificate, key},
                                             [this](const auto& service) { return MakeSite(service, *site_context_); });
}

void Controller::InitView() {
    TarvelController::InitView();

    if (auto problem = FindPortProblem(services_.GetAdmin()->GetPort())) {
        throw ShutdownException(fmt::format(
            "{}, so your administration service cannot be started. Please retry once the port is clear.", *problem));
    }
    listeners_->SetRunningListeners(services_.Get());

    StartDaemonJob(600, 600, "start_missing_services", [this] { listeners_->StartMissing(); });
    StartDaemonJob(5, 600, "sync_repositories", [this] { SyncRepositories(); });
    // Mostly only traffic, beside which the whole index of a repository is written.
    StartDaemonJob(0, 600, "save_dirty_objects", [this] { SaveDirtyObjects(); });
    StartDaemonJob(0, 86400, "delete_orphans", [this] { WriteSynchronous(action::delete_orphans); });
}

void Controller::ShutdownView() {
    if (listeners_) listeners_->Close();
    TarvelController::ShutdownView();
}

// ---- services

std::vector<ServerServicePtr> Controller::GetServices(const AccountPtr& account) {
    {
        Lock lock(seen_services_lock_);
        seen_services_[account->GetAccountKey()] = services_version_;
    }
    return Read(action::services_from_account, account);
}

std::map<ServiceKey, Bytes> Controller::SetServices(const AccountPtr& account,
                                                    const std::vector<ServerServicePtr>& edited,
                                                    const std::optional<std::vector<ServerServicePtr>>& former) {
    account->CheckPermission(CONTENT_TYPE_SERVICES, PERMISSION_ACTION_OVERRULE);
    Lock one_by_one(set_services_lock_);
    CheckServices(edited);
    if (HaveChangedSince(account, former)) {
        throw BadRequestException(
            "Somebody else has just changed the services, so nothing was changed. Please open this dialog anew.");
    }

    LiveServices::List replacements;
    std::set<ServiceKey> service_keys;
    std::map<ServiceKey, Bytes> access_keys;
    {
        Lock lock(TG::dirty_object_lock);
        for (const auto& service : edited) {
            auto live = services_.Find(service->GetServiceKey());
            replacements.push_back(live ? live->WithSettingsOf(*service) : service);
            service_keys.insert(service->GetServiceKey());
        }
        access_keys = WriteSynchronous(action::write_services, account, replacements);
        services_.Set(replacements);
    }
    {
        Lock lock(seen_services_lock_);
        ++services_version_;
    }
    server_session_manager_->KeepOnlyServices(service_keys);
    listeners_->SetRunningListeners(replacements);
    CallToThread("services_upnp",
                 [this, replacements] { services_upnp_manager_->SetServices(GetUPnPServices(replacements)); });
    return access_keys;
}

bool Controller::HaveChangedSince(const AccountPtr& account,
                                  const std::optional<std::vector<ServerServicePtr>>& former) {
    if (former) {
        return !std::ranges::is_permutation(
            *former, Read(action::services_from_account, account),
            [](const auto& service, const auto& other) { return service->HasSettingsOf(*other); });
    }
    Lock lock(seen_services_lock_);
    const auto seen = seen_services_.find(account->GetAccountKey());
    return seen != seen_services_.end() && seen->second != services_version_;
}

void Controller::CheckServices(const std::vector<ServerServicePtr>& services) const {
    std::set<ServiceKey> service_keys;
    std::set<int> ports, own_ports;
    for (const auto& service : services) {
        service_keys.insert(service->GetServiceKey());
        ports.insert(service->GetPort());
    }
    if (ports.size() < services.size()) {
        throw BadRequestException("It looks like some of those services share ports! Please give them unique ports!");
    }
    if (service_keys.size() < services.size()) throw BadRequestException("Some of those services are the same!");
    if (!ports.empty() && (*ports.begin() < 1 || *ports.rbegin() > 65535)) {
        throw BadRequestException("A port must be between 1 and 65535!");  // nobody could reach the service
    }
    // It must also be the one that runs now: another would take its place without its accounts.
    const ServiceKey admin_key = services_.GetAdmin()->GetServiceKey();
    bool keeps_admin =
        service_keys.contains(admin_key) && std::ranges::all_of(services, [&](const auto& service) {
            return (service->GetServiceType() == SERVER_ADMIN) == (service->GetServiceKey() == admin_key);
        });
    if (!keeps_admin) {
        throw BadRequestException("The server must have exactly one administration service!");
    }
    for (const auto& service : services_.Get()) own_ports.insert(service->GetPort());
    for (int port : ports) {
        if (own_ports.contains(port)) continue;
        if (auto problem = FindPortProblem(port)) throw ServerException(*problem);
    }
}

void Controller::RefreshUPnP() {
    services_upnp_manager_->RefreshUPnP();
}

void Controller::ReportDataUsed(int64_t bytes) {
    services_.GetAdmin()->ServerReportDataUsed(bytes);
}

void Controller::ReportRequestUsed() {
    services_.GetAdmin()->ServerReportRequestUsed();
}

// ---- jobs

void Controller::SaveDirtyObjects() {
    if (!server_session_manager_) return;  // the start failed
    Lock lock(TG::dirty_object_lock);
    auto dirty = services_.Get();
    std::erase_if(dirty, [](const auto& service) { return !service->IsDirty(); });
    if (!dirty.empty()) WriteSynchronous(action::dirty_services, std::move(dirty));
    auto accounts = server_session_manager_->GetDirtyAccounts();
    if (!accounts.empty()) WriteSynchronous(action::dirty_accounts, std::move(accounts));
}

void Controller::SyncRepositories() {
    if (TG::server_busy) return;
    for (const auto& service : services_.Get()) {
        auto* repository = dynamic_cast<ServerServiceRepository*>(service.get());
        if (!repository) continue;
        ReportErrors([&] {  // after an error, the others go on
            repository->Sync([this](const ServiceKey& service_key, int64_t begin, int64_t end) {
                return WriteSynchronous(action::create_update, service_key, begin, end);
            });
        });
    }
}

void Controller::MaintainDB(MaintenanceMode mode, std::optional<int64_t>) {
    WriteSynchronous(action::analyze, mode, GetNow() + 10);
}

}  // namespace tarvel::server

#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/TextLookup.h"

namespace tarvel {
class Publisher;
class Workers;
}  // namespace tarvel

namespace tarvel::client {

class ClientOptions;
class DomainValidationPopupProcess;
class HttpClient;
class LoginProcess;
class NetworkBandwidthManager;
class NetworkDomainManager;
class NetworkJob;
class NetworkLoginManager;
class NetworkSessionManager;
class ServicesManager;

using NetworkJobPtr = std::shared_ptr<NetworkJob>;

enum JobStatus : int {
    JOB_STATUS_AWAITING_VALIDITY = 0,
    JOB_STATUS_AWAITING_BANDWIDTH = 1,
    JOB_STATUS_AWAITING_LOGIN = 2,
    JOB_STATUS_AWAITING_SLOT = 3,
    JOB_STATUS_RUNNING = 4,
};
inline constexpr TextLookup<JobStatus, 5> job_status_str_lookup{{{
    {JOB_STATUS_AWAITING_VALIDITY, "waiting for validation"},
    {JOB_STATUS_AWAITING_BANDWIDTH, "waiting for bandwidth"},
    {JOB_STATUS_AWAITING_LOGIN, "waiting for login"},
    {JOB_STATUS_AWAITING_SLOT, "waiting for slot"},
    {JOB_STATUS_RUNNING, "running"},
}}};

// Schedules all outgoing requests. A job passes four gates in turn (approved headers, bandwidth, login, a free slot)
// and then runs on a worker. One that has to try again passes them once more:
//
//     auto job = std::make_shared<NetworkJob>("GET", url);
//     engine.AddJob(job);
//     job->WaitUntilDone();
//
// Make it with std::make_shared and call Start. There may be several engines; a login test runs one of its own.
// Thread-safe. The lock order is engine, job, manager: jobs and managers never call an operation that takes its lock.
class NetworkEngine : public std::enable_shared_from_this<NetworkEngine> {
public:
    // What the engine uses of the client. All of it outlives the workers.
    struct Client {
        Publisher& publisher;
        Workers& workers;
        ClientOptions& options;
        ServicesManager& services;
        std::function<bool()> just_woke_from_sleep = [] { return false; };
    };

    NetworkEngine(Client client, std::shared_ptr<NetworkBandwidthManager> bandwidth_manager,
                  std::shared_ptr<NetworkSessionManager> session_manager,
                  std::shared_ptr<NetworkDomainManager> domain_manager,
                  std::shared_ptr<NetworkLoginManager> login_manager);
    ~NetworkEngine();

    void Start();     // runs MainLoop on a long-running worker
    void MainLoop();  // returns after Shutdown, or when the model shuts down
    void Shutdown();  // jobs that are left end with ShutdownException
    bool IsRunning() const { return running_; }
    bool IsShutdown() const { return shut_down_; }
    // Moves every job as far as it can go now. MainLoop calls this each second and whenever something has happened.
    void ProcessJobs();

    void AddJob(NetworkJobPtr job);
    void ForceLogins(const std::vector<std::string>& domains);
    std::vector<std::pair<JobStatus, NetworkJobPtr>> GetJobsSnapshot() const;
    // Whether so many jobs could run that importers should add no work meanwhile.
    bool IsBusy() const;
    void PausePlayNewJobs();  // flips the option "pause_all_new_network_traffic"
    void RefreshOptions();

    const Client& client() const { return client_; }
    NetworkBandwidthManager& bandwidth_manager() const { return *bandwidth_manager_; }
    NetworkSessionManager& session_manager() const { return *session_manager_; }
    NetworkDomainManager& domain_manager() const { return *domain_manager_; }
    NetworkLoginManager& login_manager() const { return *login_manager_; }
    HttpClient& http_client() const { return *http_client_; }

private:
    enum class Verdict { KEEP, ADVANCE, DROP };

    void ProcessGate(JobStatus status, Verdict (NetworkEngine::*process)(const NetworkJobPtr&)) REQUIRES(lock_);
    Verdict ProcessValidationJob(const NetworkJobPtr& job) REQUIRES(lock_);
    Verdict ProcessBandwidthJob(const NetworkJobPtr& job) REQUIRES(lock_);
    Verdict ProcessLoginJob(const NetworkJobPtr& job) REQUIRES(lock_);
    Verdict ProcessReadyJob(const NetworkJobPtr& job) REQUIRES(lock_);
    bool HasSlotOnDomain(const NetworkJob& job) const REQUIRES(lock_);
    void ProcessForceLogins() REQUIRES(lock_);
    void WakeJobsIfLoginsChanged() REQUIRES(lock_);
    void ProcessRunningJobs() REQUIRES(lock_);
    void StartLogin(std::shared_ptr<LoginProcess> process) REQUIRES(lock_);
    void EndJobs();
    template <class Task>
    void StartOnWorker(const char* name, std::shared_ptr<Task> task);

    const Client client_;
    const std::shared_ptr<NetworkBandwidthManager> bandwidth_manager_;
    const std::shared_ptr<NetworkSessionManager> session_manager_;
    const std::shared_ptr<NetworkDomainManager> domain_manager_;
    const std::shared_ptr<NetworkLoginManager> login_manager_;
    const std::unique_ptr<HttpClient> http_client_;

    Event wake_;
    std::atomic<bool> running_{false};
    std::atomic<bool> shut_down_{false};
    std::atomic<bool> local_shutdown_{false};

    mutable Mutex lock_;
    std::array<std::vector<NetworkJobPtr>, 5> jobs_ GUARDED_BY(lock_);  // by JobStatus
    std::map<std::string, int64_t> running_per_domain_ GUARDED_BY(lock_);
    std::vector<std::string> domains_to_login_ GUARDED_BY(lock_);
    std::shared_ptr<DomainValidationPopupProcess> current_validation_process_ GUARDED_BY(lock_);
    double next_question_time_ GUARDED_BY(lock_) = 0;  // uptime; later than now after the user dismissed a question
    std::shared_ptr<LoginProcess> current_login_process_ GUARDED_BY(lock_);
    std::weak_ptr<NetworkJob> job_being_validated_ GUARDED_BY(lock_);  // the jobs that caused those two processes
    std::weak_ptr<NetworkJob> job_logging_in_ GUARDED_BY(lock_);
    int64_t num_login_changes_ GUARDED_BY(lock_) = 0;  // those of the login manager that are taken into account
    int64_t max_jobs_ GUARDED_BY(lock_) = 0;
    int64_t max_jobs_per_domain_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client

#include "client/downloader/network/NetworkEngine.h"

#include <cmath>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/DomainValidationPopupProcess.h"
#include "client/downloader/network/HttpClient.h"
#include "client/downloader/network/LoginProcess.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

constexpr int64_t BUSY_THRESHOLD = 50;
constexpr double DISMISSED_QUESTION_DELAY = 60;  // seconds until it comes back

void Report(const char* event, const NetworkJob& job) {
    if (!TG::network_report_mode) return;
    ShowText(fmt::format("Network Job {}: {} {}", event, job.GetMethod(), job.GetDisplayURL()));
}

void Fail(NetworkJob& job, const std::exception_ptr& error) {
    ErrorDescription description = DescribeError(error);
    job.SetStatus(fmt::format("Error: {}", description.text));
    job.SetError(error, description.trace);
}

void FailByShutdown(NetworkJob& job) {
    Fail(job, std::make_exception_ptr(ShutdownException("The network engine has shut down.")));
}

void Postpone(NetworkJob& job, std::string status, int64_t seconds) {
    job.SetStatus(std::move(status));
    job.Sleep(seconds);
}

}  // namespace

NetworkEngine::NetworkEngine(Client client, std::shared_ptr<NetworkBandwidthManager> bandwidth_manager,
                             std::shared_ptr<NetworkSessionManager> session_manager,
                             std::shared_ptr<NetworkDomainManager> domain_manager,
                             std::shared_ptr<NetworkLoginManager> login_manager)
    : client_(std::move(client)),
      bandwidth_manager_(std::move(bandwidth_manager)),
      session_manager_(std::move(session_manager)),
      domain_manager_(std::move(domain_manager)),
      login_manager_(std::move(login_manager)),
      http_client_(std::make_unique<HttpClient>()) {
    login_manager_->SetEngine(this);
    RefreshOptions();
}

NetworkEngine::~NetworkEngine() = default;

void NetworkEngine::Start() {
    client_.workers.CallToThreadLongRunning("NetworkEngine", [self = shared_from_this()] { self->MainLoop(); });
}

void NetworkEngine::MainLoop() {
    running_ = true;
    ScopeExit finish([this] { EndJobs(); });
    client_.publisher.sub(topic::notify_new_options, weak_from_this(), &NetworkEngine::RefreshOptions);

    while (!local_shutdown_ && !TG::model_shutdown && !IsThreadShuttingDown()) {
        ProcessJobs();
        http_client_->CloseIdleConnections();
        wake_.Wait(1.0 - std::fmod(GetNowFloat(), 1.0));
        wake_.Clear();
    }
}

void NetworkEngine::EndJobs() {
    Lock lock(lock_);
    for (std::vector<NetworkJobPtr>& jobs : jobs_) {
        for (const NetworkJobPtr& job : jobs) FailByShutdown(*job);
        jobs.clear();
    }
    running_ = false;
    shut_down_ = true;
}

void NetworkEngine::Shutdown() {
    local_shutdown_ = true;
    wake_.Set();
}

void NetworkEngine::AddJob(NetworkJobPtr job) {
    Report("Added", *job);
    job->SetEngine(weak_from_this());
    {
        Lock lock(lock_);
        if (shut_down_) return FailByShutdown(*job);
        jobs_[JOB_STATUS_AWAITING_VALIDITY].push_back(std::move(job));
    }
    wake_.Set();
}

void NetworkEngine::ForceLogins(const std::vector<std::string>& domains) {
    Lock lock(lock_);
    for (const std::string& domain : domains) {
        if (!Contains(domains_to_login_, domain)) domains_to_login_.push_back(domain);
    }
}

std::vector<std::pair<JobStatus, NetworkJobPtr>> NetworkEngine::GetJobsSnapshot() const {
    std::vector<std::pair<JobStatus, NetworkJobPtr>> snapshot;
    Lock lock(lock_);
    for (const auto& [status, label] : job_status_str_lookup) {
        for (const NetworkJobPtr& job : jobs_[status]) snapshot.emplace_back(status, job);
    }
    return snapshot;
}

bool NetworkEngine::IsBusy() const {
    Lock lock(lock_);
    // Those that wait for their own site, its bandwidth or a login must not hold up all others.
    int64_t count = std::ssize(jobs_[JOB_STATUS_RUNNING]);
    for (const NetworkJobPtr& job : jobs_[JOB_STATUS_AWAITING_VALIDITY]) count += job->IsValid();
    for (const NetworkJobPtr& job : jobs_[JOB_STATUS_AWAITING_SLOT]) {
        count += !job->IsWaitingForToken() && HasSlotOnDomain(*job);
    }
    return count > BUSY_THRESHOLD;
}

void NetworkEngine::PausePlayNewJobs() {
    client_.options.FlipBoolean("pause_all_new_network_traffic");
}

void NetworkEngine::RefreshOptions() {
    Lock lock(lock_);
    max_jobs_ = client_.options.GetInteger("max_network_jobs");
    max_jobs_per_domain_ = client_.options.GetInteger("max_network_jobs_per_domain");
}

// ---- one pass

void NetworkEngine::ProcessJobs() {
    Lock lock(lock_);
    ProcessRunningJobs();  // first, so that a free slot is taken in the same pass

    ProcessGate(JOB_STATUS_AWAITING_VALIDITY, &NetworkEngine::ProcessValidationJob);
    if (current_validation_process_ && current_validation_process_->IsDone()) {
        if (current_validation_process_->WasDismissed()) next_question_time_ = GetUptime() + DISMISSED_QUESTION_DELAY;
        current_validation_process_.reset();
    }

    ProcessGate(JOB_STATUS_AWAITING_BANDWIDTH, &NetworkEngine::ProcessBandwidthJob);

    ProcessForceLogins();
    WakeJobsIfLoginsChanged();
    ProcessGate(JOB_STATUS_AWAITING_LOGIN, &NetworkEngine::ProcessLoginJob);
    if (current_login_process_ && current_login_process_->IsDone()) current_login_process_.reset();

    ProcessGate(JOB_STATUS_AWAITING_SLOT, &NetworkEngine::ProcessReadyJob);
}

void NetworkEngine::ProcessGate(JobStatus status, Verdict (NetworkEngine::*process)(const NetworkJobPtr&)) {
    for (NetworkJobPtr& job : std::exchange(jobs_[status], {})) {
        Verdict verdict = Verdict::DROP;
        try {
            if (job->IsDone()) {
                // It also counts as done when only this thread is shutting down, and its owner would then wait on.
                if (IsThreadShuttingDown()) FailByShutdown(*job);
            } else {
                verdict = job->IsAsleep() ? Verdict::KEEP : (this->*process)(job);
            }
        } catch (...) {
            Fail(*job, std::current_exception());  // one job must not stop all traffic
        }
        if (verdict != Verdict::DROP) jobs_[verdict == Verdict::KEEP ? status : status + 1].push_back(std::move(job));
    }
}

template <class Task>
void NetworkEngine::StartOnWorker(const char* name, std::shared_ptr<Task> task) {
    client_.workers.CallToThread(name, [self = shared_from_this(), task = std::move(task)] {
        ScopeExit wake([&] { self->wake_.Set(); });
        task->Start();
    });
}

NetworkEngine::Verdict NetworkEngine::ProcessValidationJob(const NetworkJobPtr& job) {
    if (job->IsValid()) return Verdict::ADVANCE;
    if (!job->CanValidateInPopup()) throw ValidationException("network context not currently valid!");
    if (current_validation_process_ || GetUptime() < next_question_time_) {
        if (!current_validation_process_ || job != job_being_validated_.lock())
            Postpone(*job, "waiting in user validation queue…", 5);
    } else {
        auto process = job->GenerateValidationPopupProcess();
        StartOnWorker("header validation", process);
        current_validation_process_ = std::move(process);
        job_being_validated_ = job;
        job->SetStatus("validation presented to user…");
    }
    return Verdict::KEEP;
}

NetworkEngine::Verdict NetworkEngine::ProcessBandwidthJob(const NetworkJobPtr& job) {
    return job->BandwidthOK() ? Verdict::ADVANCE : Verdict::KEEP;
}

void NetworkEngine::StartLogin(std::shared_ptr<LoginProcess> process) {
    StartOnWorker("login", process);
    current_login_process_ = std::move(process);
}

void NetworkEngine::ProcessForceLogins() {
    if (domains_to_login_.empty() || current_login_process_) return;
    std::string domain = std::move(domains_to_login_.front());
    domains_to_login_.erase(domains_to_login_.begin());
    try {
        StartLogin(login_manager_->GenerateLoginProcessForDomain(domain));
        job_logging_in_.reset();
    } catch (const ShutdownException&) {
    } catch (...) {
        ShowException();
    }
}

// A job sleeps for a minute when no login is possible, and the user may have entered new credentials meanwhile.
void NetworkEngine::WakeJobsIfLoginsChanged() {
    const int64_t num_changes = login_manager_->GetNumChanges();
    if (std::exchange(num_login_changes_, num_changes) == num_changes) return;
    for (const NetworkJobPtr& job : jobs_[JOB_STATUS_AWAITING_LOGIN]) job->Wake();
}

NetworkEngine::Verdict NetworkEngine::ProcessLoginJob(const NetworkJobPtr& job) {
    if (!job->NeedsLogin()) return Verdict::ADVANCE;

    std::string problem;
    if (!ReportErrors([&] { job->CheckCanLogin(); }, [&] { problem = DescribeError().text; })) {
        if (job->WillingToWaitOnInvalidLogin()) {
            Postpone(*job, problem, 60);
            return Verdict::KEEP;
        }
        const std::string context = job->GetLoginNetworkContext().ToString();
        if (job->IsTarvelJob()) {
            // Cancel would end the work in its popup as if the user had stopped it.
            Fail(*job, std::make_exception_ptr(CancelledException(
                           fmt::format("This tarvel service ({}) could not do work because: {}", context, problem))));
        } else {
            // It is not cancelled, so that what it is for stays queued.
            Fail(*job, std::make_exception_ptr(ServerBusyException(fmt::format(
                           "This job's network context ({}) seems to have an invalid login. The error was: {}", context,
                           problem))));
        }
        return Verdict::DROP;
    }

    if (current_login_process_) {
        if (job != job_logging_in_.lock()) job->SetStatus("waiting in login queue…");
        return Verdict::KEEP;
    }
    try {
        StartLogin(job->GenerateLoginProcess());
        job_logging_in_ = job;
        job->SetStatus("logging in…");
    } catch (const ShutdownException&) {
        throw;
    } catch (...) {
        ShowException();
        Postpone(*job, DescribeError().text, 60);
    }
    return Verdict::KEEP;
}

bool NetworkEngine::HasSlotOnDomain(const NetworkJob& job) const {
    const auto running = running_per_domain_.find(job.GetSecondLevelDomain());
    return running == running_per_domain_.end() || running->second < max_jobs_per_domain_;
}

NetworkEngine::Verdict NetworkEngine::ProcessReadyJob(const NetworkJobPtr& job) {
    if (!job->HostOK()) {
        // Others have met its host's trouble since it passed that gate.
        jobs_[JOB_STATUS_AWAITING_BANDWIDTH].push_back(job);
        return Verdict::DROP;
    }
    if (std::ssize(jobs_[JOB_STATUS_RUNNING]) >= max_jobs_) {
        job->SetStatus("waiting for a slot…");
    } else if (client_.options.GetBoolean("pause_all_new_network_traffic")) {
        Postpone(*job, "all new network traffic is paused…", 2);
    } else if (client_.just_woke_from_sleep()) {
        Postpone(*job, "looks like computer just woke up, waiting a bit", 5);
    } else if (!HasSlotOnDomain(*job)) {
        job->SetStatus("waiting for a slot on this domain");  // awake, to take the slot as soon as it is free
    } else if (job->TokensOK()) {
        Report("Starting", *job);
        job->BeginToRun();
        StartOnWorker("network job", job);
        ++running_per_domain_[job->GetSecondLevelDomain()];
        return Verdict::ADVANCE;
    }
    return Verdict::KEEP;
}

void NetworkEngine::ProcessRunningJobs() {
    for (NetworkJobPtr& job : std::exchange(jobs_[JOB_STATUS_RUNNING], {})) {
        const bool is_running = job->IsRunning();  // asked first, as it is done before it stops
        const bool is_done = job->IsDone();
        if (!is_done && is_running) {
            jobs_[JOB_STATUS_RUNNING].push_back(std::move(job));
            continue;
        }
        const std::string& domain = job->GetSecondLevelDomain();
        if (--running_per_domain_[domain] == 0) running_per_domain_.erase(domain);
        if (!is_done) {
            // It waits to try again, and holds no place meanwhile.
            jobs_[JOB_STATUS_AWAITING_BANDWIDTH].push_back(std::move(job));
            continue;
        }
        if (IsThreadShuttingDown()) FailByShutdown(*job);
        Report("Done", *job);
    }
}

}  // namespace tarvel::client

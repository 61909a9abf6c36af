#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/importers/Subscription.h"

namespace tarvel::client {

class SubscriptionSearch;

// One call of Subscription::Sync, on a subscription thread.
class SubscriptionSync {
public:
    explicit SubscriptionSync(Subscription& subscription);
    void Run();

private:
    using Queries = std::vector<SubscriptionQueryPtr>;

    void ForgetFutureTimes();
    bool HasWork() const;
    void WorkAndHandleErrors();
    void Finish();
    Queries GetQueriesInOrder() const;
    void Delay(int64_t seconds, std::string_view reason);
    void PauseAndShow(const std::string& problem);
    std::string NameQuery(const SubscriptionQuery& query) const;
    SeedHooks MakeHooks(const SubscriptionQuery& query, StatusHook status_hook) const;

    // ---- checks before work
    bool BandwidthOK(const SubscriptionQuery& query) const;
    bool CanCheck(const SubscriptionQuery& query) const;
    bool FileLoginOK(const SubscriptionQuery& query);
    bool SyncLoginOK(const SubscriptionQuery& query);
    template <class Seed>
    bool LoginOK(const SubscriptionQuery& query, const Seed* next_seed, const char* test_name, const char* purpose);

    // ---- searching. The operations that return false have ended the search for all queries.
    void SyncQueries();
    bool SyncQuery(SubscriptionQuery& query, const GUGBase& gug, const std::string& prefix);
    bool SearchPages(SubscriptionQuery& query, SubscriptionSearch& search, const std::string& prefix,
                     std::string& stop_reason);
    bool IsToTryAgain(SubscriptionQuery& query, const SubscriptionSearch& search);
    void ReportOnQuery(const SubscriptionQuery& query, bool was_initial_sync);
    void ReportFailures();

    // ---- downloading
    void WorkOnFiles();
    void WorkOnQueryFiles(SubscriptionQuery& query);
    bool MayDownloadNextFile(const SubscriptionQuery& query, bool did_work);
    void StopIfBusy(const std::exception_ptr& error, FileSeedCache& cache, const FileSeedPtr& seed);
    void CountFileError(std::exception_ptr error, const StatusHook& status_hook);
    void PublishFiles(const SubscriptionQuery& query, const std::vector<Hash>& hashes) const;

    Subscription& subscription_;
    Subscription::Settings& settings_;
    const std::string name_;
    const JobKeyPtr job_key_;
    bool warned_of_bandwidth_ = false;
    std::vector<std::string> failures_;  // of the queries that were well before
    int64_t num_file_errors_ = 0;
};

}  // namespace tarvel::client

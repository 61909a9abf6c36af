#pragma once

#include <set>
#include <string>
#include <string_view>
#include <utility>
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
    NetworkContexts GetContexts(const SubscriptionQuery& query, const FileSeed& seed) const;
    bool BandwidthOK(const SubscriptionQuery& query) const;
    bool IsHostAway(const NetworkContexts& contexts) const;  // for longer than a subscription waits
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
    void FinishSearch(SubscriptionQuery& query);
    // Counts the refusal, and gives the search up after many.
    void HandleRefusal(SubscriptionQuery& query, const SubscriptionSearch& search, const GallerySeedPtr& refused_page);
    void HandleRefusalsByWellHosts();
    void ReportOnQuery(const SubscriptionQuery& query, bool was_initial_sync);
    void ReportFailures();

    // ---- downloading
    void WorkOnFiles();
    void WorkOnQueryFiles(SubscriptionQuery& query);
    bool MayDownloadNextFile(const SubscriptionQuery& query, const FileSeed& seed, bool did_work);
    void CountFileError();
    void PublishFiles(const SubscriptionQuery& query, const std::vector<Hash>& hashes) const;

    // The files of one query that the site did not give in this run. They stay queued, behind the others.
    struct MissedFiles {
        struct File {
            FileSeedPtr seed;
            std::string note_before;
            int64_t time_before;
            std::string reason = {};  // why it did not come
        };
        std::set<FileSeedPtr> tried;    // they are not tried again in this run
        std::vector<FileSeedPtr> busy;  // those of them that are, once another file has come
        std::vector<File> of_host;      // those whose host served nobody, it seemed, since the last file that came
    };
    FileSeedPtr ChooseFile(const SubscriptionQuery& query, const MissedFiles& missed) const;
    void Refuse(FileSeedCache& cache, const MissedFiles::File& file);
    void HandleOutcome(Refusal refusal, FileSeedCache& cache, MissedFiles::File file, MissedFiles& missed);

    Subscription& subscription_;
    Subscription::Settings& settings_;
    const std::string name_;
    const JobKeyPtr job_key_;
    bool warned_of_bandwidth_ = false;
    std::set<std::string> known_failures_;       // why queries failed before this run
    std::vector<std::string> failures_;          // of the queries that were well before
    std::vector<std::string> given_up_queries_;  // which the site has refused for long
    std::vector<std::string> given_up_files_;    // likewise
    // Whose search ended as its host served nobody, it seemed.
    struct QueryWithoutHost {
        SubscriptionQuery* query;
        GallerySeedPtr page;
        bool is_busy;  // the host wants to be asked later, or the network is down
    };
    std::vector<QueryWithoutHost> queries_without_host_;
    int64_t num_missed_in_a_row_ = 0;  // files
    int64_t num_file_errors_ = 0;      // that are not the site's
};

}  // namespace tarvel::client

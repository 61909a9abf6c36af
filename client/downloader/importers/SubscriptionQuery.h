#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>

#include "client/downloader/seeds/FileSeedCache.h"
#include "client/downloader/seeds/GallerySeedLog.h"
#include "client/downloader/seeds/Importing.h"

namespace tarvel::client {

// One search of a subscription, with its own queues and schedule. Like its subscription, it has no lock.
class SubscriptionQuery : public Serialisable<SubscriptionQuery, SERIALISABLE_TYPE_SUBSCRIPTION_QUERY, 3> {
public:
    struct State {
        std::string query_text;
        bool check_now = false;
        int64_t last_check_time = 0;  // 0: never
        int64_t next_check_time = 0;
        bool paused = false;
        CheckerStatus status = CHECKER_STATUS_OK;
    };
    struct URLCounts {
        int64_t num_unknown;
        int64_t num_urls;
        int64_t num_failed;
    };

    explicit SubscriptionQuery(std::string query_text = "query text");

    const State& ToTuple() const { return state_; }
    const std::string& GetQueryText() const { return state_.query_text; }
    const std::optional<std::string>& GetDisplayName() const { return display_name_; }
    void SetDisplayName(std::optional<std::string> name) { display_name_ = std::move(name); }
    std::string GetHumanName() const { return display_name_.value_or(state_.query_text); }
    // Only their additional tags are used.
    const TagImportOptionsPtr& GetTagImportOptions() const { return tag_import_options_; }
    void SetTagImportOptions(TagImportOptionsPtr options) { tag_import_options_ = std::move(options); }

    // ---- the schedule

    bool CanSync() const;
    bool CanCheckNow() const { return !state_.check_now; }
    void CheckNow();  // also unpauses and revives it
    void SetCheckNow(bool check_now) { state_.check_now = check_now; }
    bool IsPaused() const { return state_.paused; }
    void PausePlay() { state_.paused = !state_.paused; }
    void SetPaused(bool paused) { state_.paused = paused; }
    bool IsDead() const { return state_.status == CHECKER_STATUS_DEAD; }
    bool IsInitialSync() const { return state_.last_check_time == 0; }
    int64_t GetLastChecked() const { return state_.last_check_time; }
    std::string GetNextCheckStatusString() const;
    void RegisterSyncComplete();
    // A check that the site refused does not count: the query stays due. The page says why, in the gallery log. When
    // the search has found another list than last time, the days are counted anew.
    void RegisterSyncFailure(const GallerySeedPtr& page, bool is_another_list = false);
    struct Failure {
        int64_t num_days;  // on which the site refused it
        int64_t last;      // when it did so for the last time
        std::string note;
        std::string kind;  // RefusalNote::GetKind
    };
    std::optional<Failure> GetFailure() const;  // none once a check has succeeded
    // What the site answered to the last check, or why it could not be asked. Empty once a check has succeeded.
    std::string GetProblem() const;
    void ForgetFutureCheck();  // makes it due if it was last checked while the clock was ahead
    void UpdateNextCheckTime(const CheckerOptions& checker_options);  // may find that it is dead
    void Reset();                                                     // forgets its files and that it ever synced

    // ---- the queues

    const FileSeedCachePtr& GetFileSeedCache() const { return file_seed_cache_; }
    const GallerySeedLogPtr& GetGallerySeedLog() const { return gallery_seed_log_; }
    void SetQueryAndSeeds(std::string query_text, FileSeedCachePtr file_seed_cache, GallerySeedLogPtr gallery_seed_log);
    URLCounts GetNumURLsAndFailed() const;
    int64_t GetLatestAddedTime() const { return file_seed_cache_->GetLatestAddedTime(); }
    bool CanRetryFailed() const { return file_seed_cache_->GetFileSeedCount(STATUS_ERROR) > 0; }
    bool CanRetryIgnored() const { return file_seed_cache_->GetFileSeedCount(STATUS_VETOED) > 0; }
    void RetryFailures() { file_seed_cache_->RetryFailures(); }
    void RetryIgnored() { file_seed_cache_->RetryIgnored(); }
    bool CanCompact(const CheckerOptions& checker_options) const;
    // Keeps the files that a search has just seen listed, and those before them, which the next one may reach. However
    // old they are, they would be new to it.
    void Compact(const CheckerOptions& checker_options, const std::unordered_set<FileSeedPtr>& listed_files);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    friend class Subscription;

    int64_t GetCompactionCutoff(const CheckerOptions& checker_options) const;

    State state_;
    std::optional<std::string> display_name_;
    GallerySeedLogPtr gallery_seed_log_ = std::make_shared<GallerySeedLog>();
    FileSeedCachePtr file_seed_cache_ = std::make_shared<FileSeedCache>();
    TagImportOptionsPtr tag_import_options_;
};
using SubscriptionQueryPtr = std::shared_ptr<SubscriptionQuery>;

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/downloader/domains/NetworkContext.h"
#include "client/downloader/importers/SubscriptionQuery.h"
#include "client/downloader/seeds/SeedWork.h"

namespace tarvel::client {

class Subscription;
using SubscriptionPtr = std::shared_ptr<Subscription>;

// A recurring background search of one site for a list of queries. It lives in the database. It has no lock: the daemon
// loads it afresh for each run, and editors work on copies of their own.
class Subscription : public SerialisableNamed<Subscription, SERIALISABLE_TYPE_SUBSCRIPTION, 10> {
public:
    struct Settings {
        GUGKeyAndName gug_key_and_name;
        std::vector<SubscriptionQueryPtr> queries;
        CheckerOptionsPtr checker_options;
        std::optional<int64_t> initial_file_limit = 100;  // of new URLs in a query's first sync
        std::optional<int64_t> periodic_file_limit = 100;
        bool paused = false;
        FileImportOptionsPtr file_import_options;
        TagImportOptionsPtr tag_import_options;
        int64_t no_work_until = 0;
        std::string no_work_until_reason;
    };
    struct PresentationOptions {
        bool show_a_popup_while_working = true;
        bool publish_files_to_popup_button = true;
        bool publish_files_to_page = false;
        std::optional<std::string> publish_label_override = {};
        bool merge_query_publish_events = true;
    };

    explicit Subscription(std::string name = {}, GUGKeyAndName gug_key_and_name = {GenerateKey(), "unknown source"});

    // Searches the queries that are due, downloads while bandwidth and logins allow, and saves itself. An error is
    // shown or logged and delays the subscription; only ShutdownException and a failure to save are thrown.
    void Sync();

    // It still knows all files that it has seen. The search pages stay behind: their URLs may hold the user's key for
    // the site, and their notes the user's address, as the site saw it.
    SerialisablePtr DuplicateForOthers() const override;

    // ---- settings

    const Settings& ToTuple() const { return settings_; }
    void SetTuple(Settings settings) { settings_ = std::move(settings); }
    const PresentationOptions& GetPresentationOptions() const { return presentation_; }
    void SetPresentationOptions(PresentationOptions options) { presentation_ = std::move(options); }
    const GUGKeyAndName& GetGUGKeyAndName() const { return settings_.gug_key_and_name; }
    const std::vector<SubscriptionQueryPtr>& GetQueries() const { return settings_.queries; }
    const TagImportOptionsPtr& GetTagImportOptions() const { return settings_.tag_import_options; }
    void SetTagImportOptions(TagImportOptionsPtr options) { settings_.tag_import_options = std::move(options); }
    void SetCheckerOptions(CheckerOptionsPtr options);  // also reschedules the queries
    bool HasQuerySearchText(std::string_view text) const;

    // ---- commands for all queries

    bool CanCheckNow() const;
    void CheckNow();  // also ends a delay
    bool CanReset() const;
    void Reset();  // also ends a delay
    bool CanRetryFailures() const;
    void RetryFailures();
    bool CanRetryIgnored() const;
    void RetryIgnored();
    bool CanScrubDelay() const;
    void ScrubDelay();
    void ReviveDead();
    void PauseResume() { settings_.paused = !settings_.paused; }

    // ---- merging and separating

    // Those with the same generator name, and the others.
    std::pair<std::vector<SubscriptionPtr>, std::vector<SubscriptionPtr>> GetMergeable(
        const std::vector<SubscriptionPtr>& subscriptions) const;
    // Appends copies of their queries. Throws, and changes nothing, when one is not mergeable.
    void Merge(const std::vector<SubscriptionPtr>& subscriptions);
    // Moves each of the queries, or all, into a new subscription of its own.
    std::vector<SubscriptionPtr> Separate(
        const std::string& base_name,
        const std::optional<std::vector<SubscriptionQueryPtr>>& only_these_queries = std::nullopt);

    // ---- seconds until there is bandwidth for the next file

    int64_t GetBandwidthWaitingEstimate(const SubscriptionQuery& query) const;
    std::pair<int64_t, int64_t> GetBandwidthWaitingEstimateMinMax() const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    friend class SubscriptionSync;

    static JsonValue ConvertSingleQueryToList(StoredFields& old);
    std::string GetNetworkJobSubscriptionKey(const SubscriptionQuery& query) const;
    NetworkJobFactory GetNetworkJobFactory(const SubscriptionQuery& query) const;
    NetworkContexts GetExampleNetworkContexts(const SubscriptionQuery& query) const;

    Settings settings_;
    PresentationOptions presentation_;
};

}  // namespace tarvel::client

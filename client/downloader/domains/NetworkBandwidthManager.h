#pragma once

#include <map>
#include <memory>
#include <set>

#include "client/core/stored/StoredManager.h"
#include "client/downloader/domains/DomainMetadataPackage.h"
#include "client/downloader/domains/NetworkContext.h"
#include "foundation/network/bandwidth/BandwidthRules.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"

namespace tarvel::client {

class ClientOptions;

using BandwidthRulesPtr = std::shared_ptr<const BandwidthRules>;

// Counts what each network context has used and holds the rules that limit it. A context without rules of its own
// follows those of its type's default context. Thread-safe; it never calls out while it holds its lock.
class NetworkBandwidthManager
    : public Serialisable<NetworkBandwidthManager, SERIALISABLE_TYPE_NETWORK_BANDWIDTH_MANAGER, 1, StoredManager> {
public:
    NetworkBandwidthManager();  // without limits

    // ---- gates: each says yes when the rules of all the contexts do

    bool TryToStartRequest(const NetworkContexts& contexts);  // counts the request when it says yes
    bool CanStartRequest(const NetworkContexts& contexts) const;
    bool CanContinueDownload(const NetworkContexts& contexts) const;
    bool CanDoWork(const NetworkContexts& contexts, int64_t expected_requests = 1, int64_t expected_bytes = 1048576,
                   int64_t threshold = 30) const;
    // The longest wait in seconds, and the first context that causes it.
    std::pair<int64_t, NetworkContext> GetWaitingEstimateAndContext(const NetworkContexts& contexts) const;
    void ReportDataUsed(const NetworkContexts& contexts, int64_t num_bytes);
    void ReportRequestUsed(const NetworkContexts& contexts);

    // Spaces out a site's gallery pages. `token_name` is "download page", "subscription" or "watcher", and chooses the
    // option that holds the wait. Returns (true, 0), or (false, the time of the next token).
    std::pair<bool, int64_t> TryToConsumeAGalleryToken(const std::string& second_level_domain,
                                                       const std::string& token_name, const ClientOptions& options);

    // ---- rules

    BandwidthRulesPtr GetRules(const NetworkContext& context) const;  // its own or the default ones; never null
    bool HasRules(const NetworkContext& context) const;
    bool UsesDefaultRules(const NetworkContext& context) const { return !HasRules(context); }
    void SetRules(const NetworkContext& context, const BandwidthRules& rules);  // empty: back to the default ones
    void DeleteRules(const NetworkContext& context);                            // ignored for contexts without data
    std::vector<std::pair<NetworkContext, BandwidthRulesPtr>> GetDefaultRules() const;
    bool AlreadyHaveExactlyTheseBandwidthRules(const NetworkContext& context, const BandwidthRules& rules) const;
    void AutoAddDomainMetadatas(const std::vector<DomainMetadataPackagePtr>& packages);

    // ---- history

    // The live tracker, or an empty one for a context that has used nothing.
    std::shared_ptr<const BandwidthTracker> GetTracker(const NetworkContext& context) const;
    std::string GetCurrentMonthSummary(const NetworkContext& context) const;
    std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples(const NetworkContext& context) const;
    void DeleteHistory(const NetworkContexts& contexts);
    // The contexts worth listing; with a threshold, only the global one and those with a request in so many seconds.
    std::set<NetworkContext> GetNetworkContextsForUser(std::optional<int64_t> history_threshold = std::nullopt) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    const BandwidthRulesPtr& FindRules(const NetworkContext& context) const REQUIRES(lock_);
    const std::shared_ptr<BandwidthTracker>& FindTracker(const NetworkContext& context) const REQUIRES(lock_);
    BandwidthTracker& FindOrAddTracker(const NetworkContext& context) REQUIRES(lock_);
    template <class Test>
    bool AllAllow(const NetworkContexts& contexts, const Test& test) const REQUIRES(lock_);

    const BandwidthRulesPtr no_rules_ = std::make_shared<BandwidthRules>();
    const std::shared_ptr<BandwidthTracker> no_usage_ = std::make_shared<BandwidthTracker>();

    mutable Mutex lock_;
    std::map<NetworkContext, std::shared_ptr<BandwidthTracker>> trackers_ GUARDED_BY(lock_);
    std::map<NetworkContext, BandwidthRulesPtr> rules_ GUARDED_BY(lock_);
    // (token name, second-level domain) -> when the last token was handed out
    std::map<std::pair<std::string, std::string>, int64_t> last_tokens_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

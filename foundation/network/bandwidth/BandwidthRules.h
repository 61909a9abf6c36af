#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel {

class BandwidthTracker;

// "At most this many bytes, or requests, in a span." Rules order by type, then span, the month first.
struct BandwidthRule {
    BandwidthType bandwidth_type = BANDWIDTH_TYPE_DATA;
    std::optional<int64_t> time_delta;  // seconds; no value: the current calendar month
    int64_t max_allowed = 0;

    auto operator<=>(const BandwidthRule&) const = default;

    JsonValue ToJson() const;
    static BandwidthRule FromJson(const JsonValue& value);
};

// "500MB per 1 day", "100 rqs per month"
std::string ConvertBandwidthRuleToString(const BandwidthRule& rule);

// How much of a rule is used, for display.
struct BandwidthGauge {
    std::string text;
    int64_t value = 0;
    int64_t range = 0;
    bool operator==(const BandwidthGauge&) const = default;
};

// A set of rules over the usage that a tracker counted. The tests say "yes" when no rule objects; no rules allow
// everything. Stored with its owner. Any thread may call it; its lock is taken before the tracker's.
//
// A span is exhausted when its usage has reached the maximum. The thresholds keep short rules from stopping what they
// should only slow down.
class BandwidthRules : public Serialisable<BandwidthRules, SERIALISABLE_TYPE_BANDWIDTH_RULES, 1> {
public:
    BandwidthRules() = default;
    explicit BandwidthRules(std::set<BandwidthRule> rules) : rules_(std::move(rules)) {}

    void AddRule(BandwidthType bandwidth_type, std::optional<int64_t> time_delta, int64_t max_allowed);
    std::vector<BandwidthRule> GetRules() const;

    // Ignores data rules whose span is at most `threshold` seconds.
    bool CanStartRequest(const BandwidthTracker& tracker, int64_t threshold = 5) const;

    // Checks only the data rules whose span is at most `threshold` seconds.
    bool CanContinueDownload(const BandwidthTracker& tracker, int64_t threshold = 15) const;

    // Returns whether work of this size fits. Ignores rules whose span is at most `threshold` seconds.
    bool CanDoWork(const BandwidthTracker& tracker, int64_t expected_requests, int64_t expected_bytes,
                   int64_t threshold = 30) const;

    // Seconds until no rule is exhausted.
    int64_t GetWaitingEstimate(const BandwidthTracker& tracker) const;

    // The rules worth a gauge, by span, the month first: those of a span above the threshold that allow anything.
    std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples(const BandwidthTracker& tracker,
                                                                  int64_t threshold = 600) const;

    JsonValue GetSerialisableTuple() const override;

protected:
    JsonValue GetSerialisableInfo() const override REQUIRES(lock_);
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::set<BandwidthRule> rules_ GUARDED_BY(lock_);
    mutable Mutex lock_;
};

}  // namespace tarvel

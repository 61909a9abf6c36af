#include "foundation/network/bandwidth/BandwidthRules.h"

#include <algorithm>

#include "foundation/base/text/HumanTexts.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"

namespace tarvel {

namespace {

bool IsExhausted(const BandwidthRule& rule, const BandwidthTracker& tracker, int64_t reserved = 0) {
    return tracker.GetUsage(rule.bandwidth_type, rule.time_delta) >= rule.max_allowed - reserved;
}

// The calendar month is longer than any threshold.
bool IsWithin(const BandwidthRule& rule, int64_t threshold) {
    return rule.time_delta && *rule.time_delta <= threshold;
}

}  // namespace

JsonValue BandwidthRule::ToJson() const {
    return ToJsonList(bandwidth_type, time_delta, max_allowed);
}

BandwidthRule BandwidthRule::FromJson(const JsonValue& value) {
    BandwidthRule rule;
    ReadJsonList(value, rule.bandwidth_type, rule.time_delta, rule.max_allowed);
    constexpr int64_t MAX_TIME_DELTA = int64_t{1} << 40;
    bool known = rule.bandwidth_type == BANDWIDTH_TYPE_DATA || rule.bandwidth_type == BANDWIDTH_TYPE_REQUESTS;
    int64_t time_delta = rule.time_delta.value_or(0);
    if (!known || time_delta < 0 || time_delta > MAX_TIME_DELTA || rule.max_allowed < 0) {
        throw SerialisationException("A bandwidth rule makes no sense!");
    }
    return rule;
}

std::string ConvertBandwidthRuleToString(const BandwidthRule& rule) {
    if (rule.max_allowed == 0) return "No requests currently permitted.";
    std::string amount = rule.bandwidth_type == BANDWIDTH_TYPE_DATA ? ToHumanBytes(rule.max_allowed)
                                                                    : ToHumanInt(rule.max_allowed) + " rqs";
    return amount + (rule.time_delta ? " per " + TimeDeltaToPrettyTimeDelta(*rule.time_delta) : " per month");
}

void BandwidthRules::AddRule(BandwidthType bandwidth_type, std::optional<int64_t> time_delta, int64_t max_allowed) {
    Lock lock(lock_);
    rules_.insert({bandwidth_type, time_delta, max_allowed});
}

std::vector<BandwidthRule> BandwidthRules::GetRules() const {
    Lock lock(lock_);
    return {rules_.begin(), rules_.end()};
}

bool BandwidthRules::CanStartRequest(const BandwidthTracker& tracker, int64_t threshold) const {
    Lock lock(lock_);
    return std::ranges::none_of(rules_, [&](const BandwidthRule& rule) {
        bool only_slows = rule.bandwidth_type == BANDWIDTH_TYPE_DATA && IsWithin(rule, threshold);
        return !only_slows && IsExhausted(rule, tracker);
    });
}

bool BandwidthRules::CanContinueDownload(const BandwidthTracker& tracker, int64_t threshold) const {
    Lock lock(lock_);
    return std::ranges::none_of(rules_, [&](const BandwidthRule& rule) {
        return rule.bandwidth_type == BANDWIDTH_TYPE_DATA && IsWithin(rule, threshold) && IsExhausted(rule, tracker);
    });
}

bool BandwidthRules::CanDoWork(const BandwidthTracker& tracker, int64_t expected_requests, int64_t expected_bytes,
                               int64_t threshold) const {
    Lock lock(lock_);
    return std::ranges::none_of(rules_, [&](const BandwidthRule& rule) {
        int64_t expected = rule.bandwidth_type == BANDWIDTH_TYPE_DATA ? expected_bytes : expected_requests;
        return !IsWithin(rule, threshold) && IsExhausted(rule, tracker, expected);
    });
}

int64_t BandwidthRules::GetWaitingEstimate(const BandwidthTracker& tracker) const {
    Lock lock(lock_);
    int64_t longest = 0;
    for (const BandwidthRule& rule : rules_) {
        if (!IsExhausted(rule, tracker)) continue;
        longest = std::max(longest, tracker.GetWaitingEstimate(rule.bandwidth_type, rule.time_delta, rule.max_allowed));
    }
    return longest;
}

std::vector<BandwidthGauge> BandwidthRules::GetBandwidthStringsAndGaugeTuples(const BandwidthTracker& tracker,
                                                                              int64_t threshold) const {
    std::vector<BandwidthRule> rules = GetRules();
    std::ranges::sort(rules, {}, [](const BandwidthRule& rule) {
        return std::tuple(rule.time_delta, rule.bandwidth_type, rule.max_allowed);
    });
    std::vector<BandwidthGauge> gauges;
    for (const BandwidthRule& rule : rules) {
        if (rule.max_allowed == 0 || IsWithin(rule, threshold)) continue;
        int64_t usage = tracker.GetUsage(rule.bandwidth_type, rule.time_delta);
        std::string text = "used " + (rule.bandwidth_type == BANDWIDTH_TYPE_DATA
                                          ? ConvertValueRangeToBytes(usage, rule.max_allowed)
                                          : ConvertValueRangeToPrettyString(usage, rule.max_allowed) + " requests");
        text += rule.time_delta ? " in the past " + TimeDeltaToPrettyTimeDelta(*rule.time_delta) : " this month";
        gauges.push_back({std::move(text), usage, rule.max_allowed});
    }
    return gauges;
}

JsonValue BandwidthRules::GetSerialisableTuple() const {
    Lock lock(lock_);
    return Serialisable::GetSerialisableTuple();
}

JsonValue BandwidthRules::GetSerialisableInfo() const {
    return ToJson(rules_);
}

void BandwidthRules::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    auto rules = FromJson<std::set<BandwidthRule>>(info);
    Lock lock(lock_);
    rules_ = std::move(rules);
}

}  // namespace tarvel

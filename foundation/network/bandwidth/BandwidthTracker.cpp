#include "foundation/network/bandwidth/BandwidthTracker.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel {

namespace {

enum Period { MONTH, DAY, HOUR, MINUTE, SECOND };

constexpr int64_t END_OF_TIME = 253402300800;  // the year 10000

std::chrono::year_month_day GetDate(int64_t timestamp) {
    return std::chrono::floor<std::chrono::days>(std::chrono::sys_seconds(std::chrono::seconds(timestamp)));
}

int64_t GetMonthStart(int64_t timestamp, int months_later = 0) {
    auto date = GetDate(timestamp);
    std::chrono::sys_days start = (date.year() / date.month() + std::chrono::months(months_later)) / 1;
    return std::chrono::sys_seconds(start).time_since_epoch().count();
}

int64_t GetPeriodStart(int period, int64_t timestamp) {
    switch (period) {
        case MONTH:
            return GetMonthStart(timestamp);
        case DAY:
            return timestamp - timestamp % 86400;
        case HOUR:
            return timestamp - timestamp % 3600;
        case MINUTE:
            return timestamp - timestamp % 60;
        default:
            return timestamp;
    }
}

int64_t AddSaturated(int64_t a, int64_t b) {
    int64_t sum;
    return __builtin_add_overflow(a, b, &sum) ? std::numeric_limits<int64_t>::max() : sum;
}

}  // namespace

// The counts that a span is read from, and how far back to look in them: one period further, so that the one in
// progress when the span began counts whole.
struct BandwidthTracker::Window {
    int period;
    int64_t length;

    explicit Window(int64_t time_delta) {
        if (time_delta < MAX_SECONDS_TIME_DELTA) {
            period = SECOND;
            length = time_delta;
        } else if (time_delta < MAX_MINUTES_TIME_DELTA) {
            period = MINUTE;
            length = time_delta + 60;
        } else if (time_delta < MAX_HOURS_TIME_DELTA) {
            period = HOUR;
            length = time_delta + 3600;
        } else if (time_delta <= MAX_DAYS_TIME_DELTA) {
            period = DAY;
            length = time_delta + 86400;
        } else {
            period = MONTH;
            length = time_delta + 31 * 86400;
        }
    }
};

void BandwidthTracker::ReportDataUsed(int64_t num_bytes) {
    Report(BANDWIDTH_TYPE_DATA, num_bytes);
}

void BandwidthTracker::ReportRequestUsed(int64_t num_requests) {
    Report(BANDWIDTH_TYPE_REQUESTS, num_requests);
}

void BandwidthTracker::Report(BandwidthType bandwidth_type, int64_t amount) {
    Lock lock(lock_);
    int64_t now = GetNow();
    for (int period = MONTH; period <= SECOND; ++period) {
        int64_t& count = counts_[static_cast<size_t>(bandwidth_type * 5 + period)][GetPeriodStart(period, now)];
        count = AddSaturated(count, amount);
    }
    DropOldCounts(now);
}

// Only a report can make counts pile up, so reading never needs this.
void BandwidthTracker::DropOldCounts(int64_t now) {
    if (now <= next_maintenance_ && next_maintenance_ <= now + CACHE_MAINTENANCE_TIME_DELTA) return;
    constexpr int64_t KEPT[] = {0, MAX_DAYS_TIME_DELTA, MAX_HOURS_TIME_DELTA, MAX_MINUTES_TIME_DELTA,
                                MAX_SECONDS_TIME_DELTA};
    for (size_t i = 0; i < counts_.size(); ++i) {
        if (i % 5 == MONTH) continue;
        counts_[i].erase(counts_[i].begin(), counts_[i].lower_bound(now - KEPT[i % 5]));
        counts_[i].erase(counts_[i].upper_bound(now), counts_[i].end());
    }
    next_maintenance_ = now + CACHE_MAINTENANCE_TIME_DELTA;
}

const BandwidthTracker::Counts& BandwidthTracker::GetCounts(BandwidthType bandwidth_type, int period) const {
    return counts_[static_cast<size_t>(bandwidth_type * 5 + period)];
}

int64_t BandwidthTracker::GetMonthUsage(BandwidthType bandwidth_type) const {
    const Counts& counts = GetCounts(bandwidth_type, MONTH);
    auto month = counts.find(GetMonthStart(GetNow()));
    return month == counts.end() ? 0 : month->second;
}

int64_t BandwidthTracker::GetUsage(BandwidthType bandwidth_type, std::optional<int64_t> time_delta,
                                   bool for_user) const {
    Lock lock(lock_);
    if (!time_delta) return GetMonthUsage(bandwidth_type);
    if (*time_delta == 0) return 0;

    int64_t now = GetNow();
    // Counts of the future are from a time when the system's clock was wrong.
    auto sum_since = [now](const Counts& counts, int64_t begin) {
        int64_t sum = 0;
        for (auto i = counts.lower_bound(begin); i != counts.end() && i->first <= now; ++i)
            sum = AddSaturated(sum, i->second);
        return sum;
    };

    if (for_user && bandwidth_type == BANDWIDTH_TYPE_DATA && *time_delta <= MIN_TIME_DELTA_FOR_USER) {
        const Counts& seconds = GetCounts(bandwidth_type, SECOND);
        auto first = seconds.lower_bound(now - MIN_TIME_DELTA_FOR_USER);
        if (first == seconds.end() || first->first > now) return 0;
        double sampled = static_cast<double>(std::max<int64_t>(now - first->first, 1));
        return static_cast<int64_t>(static_cast<double>(sum_since(seconds, first->first)) / sampled *
                                    static_cast<double>(*time_delta));
    }

    Window window(*time_delta);
    if (*time_delta == 1) return sum_since(GetCounts(bandwidth_type, SECOND), now);
    return sum_since(GetCounts(bandwidth_type, window.period), now - window.length);
}

int64_t BandwidthTracker::GetWaitingEstimate(BandwidthType bandwidth_type, std::optional<int64_t> time_delta,
                                             int64_t max_allowed) const {
    Lock lock(lock_);
    int64_t now = GetNow();
    if (!time_delta) return GetMonthStart(now, 1) - now;

    Window window(*time_delta);
    const Counts& counts = GetCounts(bandwidth_type, window.period);
    int64_t sum = 0;
    auto i = std::make_reverse_iterator(counts.upper_bound(now));
    for (; i != counts.rend() && i->first >= now - window.length; ++i) {
        sum = AddSaturated(sum, i->second);
        if (sum >= max_allowed) return window.length - (now - i->first);
    }
    return 0;
}

std::string BandwidthTracker::GetCurrentMonthSummary() const {
    Lock lock(lock_);
    return fmt::format("used {} in {} requests this month", ToHumanBytes(GetMonthUsage(BANDWIDTH_TYPE_DATA)),
                       ToHumanInt(GetMonthUsage(BANDWIDTH_TYPE_REQUESTS)));
}

std::vector<std::pair<std::string, int64_t>> BandwidthTracker::GetMonthlyDataUsage() const {
    Lock lock(lock_);
    std::vector<std::pair<std::string, int64_t>> result;
    for (const auto& [start, bytes] : GetCounts(BANDWIDTH_TYPE_DATA, MONTH)) {
        auto date = GetDate(start);
        char month[16];
        std::snprintf(month, sizeof(month), "%04d-%02u", static_cast<int>(date.year()),
                      static_cast<unsigned>(date.month()));
        result.emplace_back(month, bytes);
    }
    return result;
}

JsonValue BandwidthTracker::GetSerialisableTuple() const {
    Lock lock(lock_);
    return Serialisable::GetSerialisableTuple();
}

JsonValue BandwidthTracker::GetSerialisableInfo() const {
    JsonList info;
    for (const Counts& counts : counts_) info.push_back(ToJson(counts));
    return info;
}

void BandwidthTracker::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::array<Counts, 10> counts;
    const JsonList& lists = AsList(info);
    if (lists.size() == counts.size()) {
        for (size_t i = 0; i < counts.size(); ++i) {
            counts[i] = FromJson<Counts>(lists[i]);
            if (!counts[i].empty() && (counts[i].begin()->first < 0 || counts[i].rbegin()->first >= END_OF_TIME)) {
                throw SerialisationException("Bandwidth was counted at an impossible time!");
            }
        }
    }
    Lock lock(lock_);
    counts_ = std::move(counts);
}

}  // namespace tarvel

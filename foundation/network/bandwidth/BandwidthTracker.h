#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel {

// Counts the bytes and requests of one user of the network (an account, a service, a web domain) in buckets of time, so
// that rules can ask for the usage of any past span. Stored with its owner. Any thread may call it.
//
// A span is a number of seconds up to now, or no value for the current calendar month. All periods are UTC.
class BandwidthTracker : public Serialisable<BandwidthTracker, SERIALISABLE_TYPE_BANDWIDTH_TRACKER, 1> {
public:
    // How long counts of each length are kept, and the spans for which they are read. Months are kept forever.
    static constexpr int64_t MAX_SECONDS_TIME_DELTA = 240;
    static constexpr int64_t MAX_MINUTES_TIME_DELTA = 180 * 60;
    static constexpr int64_t MAX_HOURS_TIME_DELTA = 72 * 3600;
    static constexpr int64_t MAX_DAYS_TIME_DELTA = 31 * 86400;
    static constexpr int64_t CACHE_MAINTENANCE_TIME_DELTA = 120;
    static constexpr int64_t MIN_TIME_DELTA_FOR_USER = 10;

    void ReportDataUsed(int64_t num_bytes);
    void ReportRequestUsed(int64_t num_requests = 1);

    // What was used in the span. Counts a bucket that began before the span whole, so the answer errs upwards. For the
    // user, the bytes of a short span are an average over the last seconds, which does not jump.
    int64_t GetUsage(BandwidthType bandwidth_type, std::optional<int64_t> time_delta, bool for_user = false) const;

    // Seconds until the usage of the span has fallen below the maximum; 0 when it already is.
    int64_t GetWaitingEstimate(BandwidthType bandwidth_type, std::optional<int64_t> time_delta,
                               int64_t max_allowed) const;

    // "used 1.5GB in 1,234 requests this month"
    std::string GetCurrentMonthSummary() const;

    // ("2024-01", bytes) of every month counted, oldest first.
    std::vector<std::pair<std::string, int64_t>> GetMonthlyDataUsage() const;

    JsonValue GetSerialisableTuple() const override;

protected:
    JsonValue GetSerialisableInfo() const override REQUIRES(lock_);
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    using Counts = std::map<int64_t, int64_t>;  // start of a period -> what was used in it
    struct Window;

    void Report(BandwidthType bandwidth_type, int64_t amount);
    void DropOldCounts(int64_t now) REQUIRES(lock_);
    const Counts& GetCounts(BandwidthType bandwidth_type, int period) const REQUIRES(lock_);
    int64_t GetMonthUsage(BandwidthType bandwidth_type) const REQUIRES(lock_);

    // Bytes by month, day, hour, minute and second, then requests by the same.
    std::array<Counts, 10> counts_ GUARDED_BY(lock_);
    int64_t next_maintenance_ GUARDED_BY(lock_) = 0;
    mutable Mutex lock_;
};

}  // namespace tarvel

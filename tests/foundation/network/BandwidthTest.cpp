#include <gmock/gmock.h>

#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/bandwidth/BandwidthRules.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"
#include "tests/support/TestClock.h"

namespace tarvel {
namespace {

constexpr int64_t NOON = 1577793600;  // 2019-12-31 12:00:00 UTC
constexpr auto DATA = BANDWIDTH_TYPE_DATA;
constexpr auto REQUESTS = BANDWIDTH_TYPE_REQUESTS;

class Bandwidth : public testing::Test {
protected:
    Bandwidth() { RegisterNetworkObjects(); }

    // Reports bytes as if this many seconds ago.
    void ReportAgo(int64_t seconds, int64_t num_bytes) {
        clock.Set(static_cast<double>(NOON - seconds));
        tracker.ReportDataUsed(num_bytes);
        clock.Set(static_cast<double>(NOON));
    }

    test::TestClock clock{static_cast<double>(NOON)};
    BandwidthTracker tracker;
};

TEST_F(Bandwidth, UsageOfASpanCountsTheBucketInProgressWhole) {
    struct {
        int64_t time_delta;
        int64_t oldest_counted;  // seconds ago
    } cases[] = {
        {1, 0},
        {30, 30},
        {239, 239},
        {240, 300},
        {300, 360},
        {10800, 14400},
        {259200, 259200 + 86400 - 43200},
        {100 * 86400, 121 * 86400},  // by months: back to 1 September
    };
    for (auto [time_delta, oldest_counted] : cases) {
        BandwidthTracker fresh;
        auto report = [&](int64_t ago) {
            clock.Set(static_cast<double>(NOON - ago));
            fresh.ReportDataUsed(1);
            clock.Set(static_cast<double>(NOON));
        };
        report(oldest_counted);
        EXPECT_EQ(fresh.GetUsage(DATA, time_delta), 1) << time_delta;
        BandwidthTracker older;
        clock.Set(static_cast<double>(NOON - oldest_counted - 31 * 86400));
        older.ReportDataUsed(1);
        clock.Set(static_cast<double>(NOON));
        EXPECT_EQ(older.GetUsage(DATA, time_delta), 0) << time_delta;
    }
}

TEST_F(Bandwidth, CountsByCalendarMonthInUTC) {
    clock.Set(1575158399);  // the last second of November
    tracker.ReportDataUsed(5);
    clock.Set(1575158400);
    tracker.ReportDataUsed(2000);
    tracker.ReportRequestUsed(1234);
    EXPECT_EQ(tracker.GetUsage(DATA, std::nullopt), 2000);
    EXPECT_EQ(tracker.GetCurrentMonthSummary(), "used 2.0KB in 1,234 requests this month");
    EXPECT_THAT(tracker.GetMonthlyDataUsage(),
                testing::ElementsAre(testing::Pair("2019-11", 5), testing::Pair("2019-12", 2000)));
    clock.Set(static_cast<double>(NOON));
    EXPECT_EQ(tracker.GetWaitingEstimate(DATA, std::nullopt, 1), 43200) << "until 1 January";
}

TEST_F(Bandwidth, UsageForTheUserIsAnAverage) {
    ReportAgo(4, 1000);
    ReportAgo(2, 1000);
    EXPECT_EQ(tracker.GetUsage(DATA, 1), 0);
    EXPECT_EQ(tracker.GetUsage(DATA, 1, true), 500);
    EXPECT_EQ(tracker.GetUsage(DATA, 0, true), 0);
}

TEST_F(Bandwidth, WaitsUntilEnoughUsageHasLeftTheSpan) {
    ReportAgo(20, 60);
    ReportAgo(5, 50);
    EXPECT_EQ(tracker.GetWaitingEstimate(DATA, 30, 100), 10);
    EXPECT_EQ(tracker.GetWaitingEstimate(DATA, 30, 50), 25);
    EXPECT_EQ(tracker.GetWaitingEstimate(DATA, 30, 111), 0);
    EXPECT_EQ(tracker.GetWaitingEstimate(DATA, 10, 100), 0);

    BandwidthRules rules({{DATA, 30, 100}, {DATA, 30, 50}, {DATA, 30, 1000}});
    EXPECT_EQ(rules.GetWaitingEstimate(tracker), 25);
}

// The clock was wrong for a while. What was used then must not stop all work until that time comes.
TEST_F(Bandwidth, ForgetsTheFuture) {
    ReportAgo(-400 * 86400, 100);
    EXPECT_EQ(tracker.GetUsage(DATA, 30), 0);
    EXPECT_EQ(tracker.GetUsage(DATA, 86400), 0);
    EXPECT_EQ(tracker.GetWaitingEstimate(DATA, 30, 100), 0);
    ReportAgo(0, 1);
    EXPECT_EQ(tracker.GetUsage(DATA, 30), 1);
}

TEST_F(Bandwidth, RulesObjectToTheRightWork) {
    ReportAgo(0, 4000);
    struct {
        BandwidthRule rule;
        bool can_start, can_continue, can_do_work;  // the work: 1 request, 1000 bytes
    } cases[] = {
        {{REQUESTS, std::nullopt, 0}, false, true, false},
        {{DATA, std::nullopt, 4000}, false, true, false},
        {{DATA, std::nullopt, 4001}, true, true, false},
        {{DATA, 86400, 5000}, true, true, false},
        {{DATA, 86400, 5001}, true, true, true},
        {{DATA, 1, 10}, true, false, true},
        {{DATA, 15, 10}, false, false, true},
        {{DATA, 16, 10}, false, true, true},
        {{REQUESTS, 1, 0}, false, true, true},
    };
    for (const auto& [rule, can_start, can_continue, can_do_work] : cases) {
        BandwidthRules rules({rule});
        SCOPED_TRACE(rules.DumpToString());
        EXPECT_EQ(rules.CanStartRequest(tracker), can_start);
        EXPECT_EQ(rules.CanContinueDownload(tracker), can_continue);
        EXPECT_EQ(rules.CanDoWork(tracker, 1, 1000), can_do_work);
    }
}

TEST_F(Bandwidth, Texts) {
    ReportAgo(0, 2048);
    tracker.ReportRequestUsed(3);
    BandwidthRules rules(
        {{DATA, 86400, 10240}, {REQUESTS, std::nullopt, 1000}, {DATA, 60, 5}, {DATA, 7200, 0}, {REQUESTS, 3600, 4}});
    EXPECT_THAT(rules.GetBandwidthStringsAndGaugeTuples(tracker),
                testing::ElementsAre(BandwidthGauge{"used 3/1,000 requests this month", 3, 1000},
                                     BandwidthGauge{"used 3/4 requests in the past 1 hour", 3, 4},
                                     BandwidthGauge{"used 2.0KB/10KB in the past 1 day", 2048, 10240}));
    EXPECT_EQ(ConvertBandwidthRuleToString({DATA, 86400, 10240}), "10KB per 1 day");
    EXPECT_EQ(ConvertBandwidthRuleToString({REQUESTS, std::nullopt, 1000}), "1,000 rqs per month");
    EXPECT_EQ(ConvertBandwidthRuleToString({REQUESTS, 5, 0}), "No requests currently permitted.");
}

TEST_F(Bandwidth, StoredForms) {
    BandwidthRules rules;
    rules.AddRule(REQUESTS, std::nullopt, 100);
    rules.AddRule(DATA, 86400, 5);
    rules.AddRule(DATA, std::nullopt, 7);
    rules.AddRule(DATA, 86400, 5);
    EXPECT_EQ(rules.DumpToString(), "[38, 1, [[0, null, 7], [0, 86400, 5], [1, null, 100]]]");
    EXPECT_EQ(rules.Duplicate()->GetRules(), rules.GetRules());

    EXPECT_EQ(tracker.DumpToString(), "[39, 1, [[], [], [], [], [], [], [], [], [], []]]");
    clock.Set(NOON + 3661.5);
    tracker.ReportDataUsed(7);
    const char* stored =
        "[39, 1, [[[1575158400, 7]], [[1577750400, 7]], [[1577797200, 7]], [[1577797260, 7]], [[1577797261, 7]], "
        "[], [], [], [], []]]";
    EXPECT_EQ(tracker.DumpToString(), stored);
    EXPECT_EQ(tracker.Duplicate()->DumpToString(), stored);

    auto cut_short = CreateFromString<BandwidthTracker>("[39, 1, [[[1575158400, 7]], [], [], [], [], [], [], [], []]]");
    EXPECT_EQ(cut_short->GetUsage(DATA, std::nullopt), 0);
    for (const char* bad : {"[38, 1, [[2, null, 7]]]", "[38, 1, [[0, -1, 7]]]", "[38, 1, [[0, 1, -7]]]"}) {
        EXPECT_THROW(CreateFromString(bad), SerialisationException) << bad;
    }
}

TEST_F(Bandwidth, ForgetsWhatNoSpanReaches) {
    ReportAgo(32 * 86400, 1);
    ReportAgo(4 * 86400, 1);
    ReportAgo(4 * 3600, 1);
    ReportAgo(300, 1);
    tracker.ReportDataUsed(1);
    auto info = At(tracker.GetSerialisableTuple(), 2);
    std::vector<size_t> sizes;
    for (const JsonValue& counts : AsList(info)) sizes.push_back(AsList(counts).size());
    EXPECT_THAT(sizes, testing::ElementsAre(2, 2, 3, 2, 1, 0, 0, 0, 0, 0));
}

}  // namespace
}  // namespace tarvel

#include <cstdlib>
#include <ctime>

#include <gmock/gmock.h>

#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

using namespace tarvel;

namespace {

class FixedClock : public Clock {
public:
    double Now() const override { return 1000000000.7; }
};

}  // namespace

TEST(HumanTexts, Numbers) {
    EXPECT_EQ(ToHumanInt(999), "999");
    EXPECT_EQ(ToHumanInt(1234567), "1,234,567");
    EXPECT_EQ(ToHumanInt(-123456), "-123,456");
    EXPECT_EQ(ConvertFloatToPercentage(0.125), "12.5%");
    EXPECT_EQ(ConvertZoomToPercentage(1), "100%");
    EXPECT_EQ(ConvertZoomToPercentage(1.0 / 3), "33.33%");
    EXPECT_EQ(ConvertResolutionToPrettyString({1920, 1080}), "1,920x1,080");
    EXPECT_EQ(ConvertPixelsToInt(ConvertIntToPixels(1000)), 1000);
    EXPECT_EQ(ConvertPixelsToInt("miles"), std::nullopt);

    const std::pair<int64_t, const char*> sizes[] = {
        {0, "0B"},
        {1023, "1,023B"},
        {1024, "1.0KB"},
        {1536, "1.5KB"},
        {10240, "10KB"},
        {1048576, "1.0MB"},
        {524288000, "500MB"},
        {int64_t{3} << 40, "3.0TB"},
        {int64_t{2000} << 50, "2000PB"},
    };
    for (const auto& [size, text] : sizes) EXPECT_EQ(ToHumanBytes(size), text);
    EXPECT_EQ(ConvertValueRangeToBytes(512, std::nullopt), "512B/unknown size");

    const std::pair<int64_t, const char*> ordinals[] = {
        {1, "1st"},   {2, "2nd"},   {3, "3rd"},   {4, "4th"},     {11, "11th"},
        {12, "12th"}, {13, "13th"}, {22, "22nd"}, {112, "112th"}, {1001, "1,001st"},
    };
    for (const auto& [number, text] : ordinals) EXPECT_EQ(ConvertIntToPrettyOrdinalString(number), text);
}

TEST(HumanTexts, Durations) {
    const std::pair<double, const char*> durations[] = {
        {0, "0 seconds"},
        {0.0005, "500 microseconds"},
        {0.00125, "1.25 milliseconds"},
        {0.0125, "12.5 milliseconds"},
        {0.25, "250 milliseconds"},
        {1, "1 second"},
        {2.5, "2.5 seconds"},
        {59, "59 seconds"},
        {60, "1 minute"},
        {61.9, "1 minute 1 second"},
        {-3601, "1 hour"},
        {3661, "1 hour 1 minute"},
        {90061, "1 day 1 hour"},
        {3 * 86400 + 4 * 3600 + 59, "3 days 4 hours"},
        {60 * 86400 + 3600, "2 months"},
        {360 * 86400, "1 year"},
        {360.0 * 86400 * 2000, "2,000 years"},
    };
    for (const auto& [seconds, text] : durations) EXPECT_EQ(TimeDeltaToPrettyTimeDelta(seconds), text);
    EXPECT_EQ(TimeDeltaToPrettyTimeDelta(61, false), "1 minute");
    EXPECT_EQ(TimeDeltaToPrettyTimeDelta(std::nullopt), "per month");

    const std::pair<int64_t, const char*> milliseconds[] = {
        {0, "0 milliseconds"},          {1, "1 millisecond"},          {1500, "1.5 seconds"},
        {90000, "1 minute 30 seconds"}, {3600000, "1 hour 0 minutes"}, {7500000, "2 hours 5 minutes"},
    };
    for (const auto& [ms, text] : milliseconds) EXPECT_EQ(ConvertMillisecondsToPrettyTime(ms), text);

    struct {
        double position;
        int64_t length;
        const char* text;
    } scanbars[] = {
        {5000, 12000, "05.000/12.000"},
        {999.6, 5000, "1.000/5.000"},
        {65000, 300000, "1:05.000/5:00.000"},
        {65000, 600000, "01:05.000/10:00.000"},
        {65000, 3600000, "0:01:05.000/1:00:00.000"},
    };
    for (const auto& [position, length, text] : scanbars) {
        EXPECT_EQ(ConvertValueRangeToScanbarTimestampsMS(position, length), text);
    }
}

TEST(HumanTexts, Times) {
    setenv("TZ", "UTC-2", 1);
    tzset();
    FixedClock clock;
    ScopedClock scoped(clock);
    const int64_t now = GetNow();

    EXPECT_EQ(ConvertTimestampToPrettyTime(now), "2001/09/09 03:46:40");
    EXPECT_EQ(ConvertTimestampToPrettyTime(now, true), "2001/09/09 01:46:40 GMT");
    EXPECT_EQ(ConvertTimestampToPrettyTime(now, false, false), "2001/09/09");
    EXPECT_EQ(ConvertTimestampToPrettyTime(std::nullopt), "no time given");
    EXPECT_EQ(ConvertTimestampToPrettyTime(INT64_MAX), "unparseable time 9223372036854775807");

    EXPECT_EQ(TimestampToPrettyTimeDelta(now - 2), "now");
    EXPECT_EQ(TimestampToPrettyTimeDelta(now - 4), "4 seconds ago");
    EXPECT_EQ(TimestampToPrettyTimeDelta(now + 300), "in 5 minutes");
    EXPECT_EQ(TimestampToPrettyTimeDelta(now - 50, "just now", 3, false), "just now");
    EXPECT_EQ(ConvertTimestampToPrettyExpires(now + 3 * 86400), "expires in 3 days");
    EXPECT_EQ(ConvertTimestampToPrettyExpires(now - 7200), "expired 2 hours ago");
    EXPECT_EQ(ConvertTimestampToPrettyExpires(0), "unknown expiration");
    EXPECT_EQ(ConvertTimestampToPrettyExpires(std::nullopt), "does not expire");

    SetAlwaysShowISOTime(true);
    EXPECT_EQ(TimestampToPrettyTimeDelta(now - 2), "2001/09/09 03:46:38");
    SetAlwaysShowISOTime(false);
}

#include "foundation/base/text/HumanTexts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <cmath>
#include <ctime>
#include <langinfo.h>
#include <locale.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/text/Text.h"

namespace tarvel {

namespace {

std::atomic<bool> always_show_iso_time{false};

// The process itself keeps the "C" locale for numbers, so the user's separator is asked for on the side.
std::string FindThousandsSeparator() {
    std::string separator;
    if (locale_t locale = newlocale(LC_CTYPE_MASK | LC_NUMERIC_MASK, "", nullptr)) {
        separator = nl_langinfo_l(THOUSEP, locale);
        freelocale(locale);
    }
    return separator.empty() || !IsValidUTF8(separator) ? "," : separator;
}

// With a point and exactly as many decimals as wanted, whatever the locale.
std::string WithDecimals(double number, int decimals) {
    std::array<char, 400> buffer;
    auto [end, error] =
        std::to_chars(buffer.data(), buffer.data() + buffer.size(), number, std::chars_format::fixed, decimals);
    return {buffer.data(), end};
}

std::string Padded(int64_t number, size_t width) {
    std::string text = std::to_string(number);
    return text.size() < width ? std::string(width - text.size(), '0') + text : text;
}

std::string Unparseable(int64_t timestamp) {
    return "unparseable time " + std::to_string(timestamp);
}

struct Unit {
    const char* name;
    int64_t seconds;
};
constexpr int64_t DAY = 86400;
constexpr Unit units[] = {{"year", 360 * DAY}, {"month", 30 * DAY}, {"day", DAY},
                          {"hour", 3600},      {"minute", 60},      {"second", 1}};

constexpr std::pair<int64_t, const char*> pixel_units[] = {
    {1, "pixels"}, {1000, "kilopixels"}, {1000000, "megapixels"}};

}  // namespace

std::string ToHumanInt(int64_t number) {
    static const std::string separator = FindThousandsSeparator();
    std::string digits = std::to_string(number);
    std::string result;
    for (size_t at = 0; at < digits.size(); ++at) {
        bool after_digit = at > 0 && digits[at - 1] != '-';
        if (after_digit && (digits.size() - at) % 3 == 0) result += separator;
        result += digits[at];
    }
    return result;
}

std::string ToHumanCount(int64_t number, std::string_view unit) {
    return fmt::format("{} {}{}", ToHumanInt(number), unit, number == 1 ? "" : "s");
}

std::string ToHumanBytes(std::optional<int64_t> size) {
    if (!size) return "unknown size";
    if (*size < 1024) return ToHumanInt(*size) + "B";
    constexpr std::string_view prefixes = "KMGTP";
    double scaled = static_cast<double>(*size) / 1024;
    size_t prefix = 0;
    while (scaled >= 1024 && prefix + 1 < prefixes.size()) {
        scaled /= 1024;
        ++prefix;
    }
    return fmt::format("{}{}B", WithDecimals(scaled, scaled < 10 ? 1 : 0), prefixes[prefix]);
}

std::string ConvertValueRangeToPrettyString(int64_t value, int64_t range) {
    return fmt::format("{}/{}", ToHumanInt(value), ToHumanInt(range));
}

std::string ConvertValueRangeToBytes(std::optional<int64_t> value, std::optional<int64_t> range) {
    return fmt::format("{}/{}", ToHumanBytes(value), ToHumanBytes(range));
}

std::string ConvertIntToPrettyOrdinalString(int64_t number) {
    const char* ending = "th";
    int64_t tens = std::abs(number % 100);
    if (tens < 11 || tens > 13) {
        int64_t last = tens % 10;
        if (last == 1) ending = "st";
        if (last == 2) ending = "nd";
        if (last == 3) ending = "rd";
    }
    return ToHumanInt(number) + ending;
}

std::string ConvertFloatToPercentage(double fraction) {
    return WithDecimals(fraction * 100, 1) + "%";
}

std::string ConvertZoomToPercentage(double zoom) {
    std::string number = WithDecimals(zoom * 100, 2);
    if (number.ends_with(".00")) number.resize(number.size() - 3);
    return number + "%";
}

std::string ConvertResolutionToPrettyString(std::pair<int64_t, int64_t> size) {
    return fmt::format("{}x{}", ToHumanInt(size.first), ToHumanInt(size.second));
}

std::string ConvertStatusToPrefix(ContentStatus status) {
    switch (status) {
        case CONTENT_STATUS_PENDING:
            return "(+) ";
        case CONTENT_STATUS_PETITIONED:
            return "(-) ";
        case CONTENT_STATUS_DELETED:
            return "(X) ";
        default:
            return "";
    }
}

std::string ConvertUglyNamespaceToPrettyString(std::string_view tag_namespace) {
    return std::string(tag_namespace.empty() ? "no namespace" : tag_namespace);
}

std::vector<std::string> ConvertUglyNamespacesToPrettyStrings(std::vector<std::string> namespaces) {
    std::sort(namespaces.begin(), namespaces.end());
    for (std::string& tag_namespace : namespaces) tag_namespace = ConvertUglyNamespaceToPrettyString(tag_namespace);
    return namespaces;
}

std::optional<std::string> ConvertIntToUnit(int64_t unit) {
    switch (unit) {
        case 1:
            return "B";
        case 1024:
            return "KB";
        case 1048576:
            return "MB";
        case 1073741824:
            return "GB";
        default:
            return std::nullopt;
    }
}

std::string ConvertIntToPixels(int64_t unit) {
    for (const auto& [pixels, name] : pixel_units) {
        if (pixels == unit) return name;
    }
    return "megapixels";
}

std::optional<int64_t> ConvertPixelsToInt(std::string_view unit) {
    for (const auto& [pixels, name] : pixel_units) {
        if (name == unit) return pixels;
    }
    return std::nullopt;
}

std::string ConvertTimestampToPrettyTime(std::optional<int64_t> timestamp, bool in_gmt, bool with_time) {
    if (!timestamp) return "no time given";
    std::time_t time = *timestamp;
    std::tm parts{};
    if (!(in_gmt ? gmtime_r(&time, &parts) : localtime_r(&time, &parts))) return Unparseable(*timestamp);
    char text[64];
    size_t length = std::strftime(text, sizeof text, with_time ? "%Y/%m/%d %H:%M:%S" : "%Y/%m/%d", &parts);
    return std::string(text, length) + (in_gmt ? " GMT" : "");
}

std::string TimeDeltaToPrettyTimeDelta(std::optional<double> seconds, bool show_seconds) {
    if (!seconds) return "per month";
    double delta = std::abs(*seconds);
    if (delta == 0) return "0 seconds";
    if (delta >= 60) {
        constexpr double MOST = 1e18;
        auto left = static_cast<int64_t>(std::min(delta, MOST));
        std::string result;
        for (const Unit& unit : units) {
            if (unit.seconds == 1 && !show_seconds) break;
            int64_t count = left / unit.seconds;
            left %= unit.seconds;
            if (count > 0) result += (result.empty() ? "" : " ") + ToHumanCount(count, unit.name);
            // The second unit is the one right after the first, or none.
            if (!result.empty() && (count == 0 || result.find(' ') != result.rfind(' '))) break;
        }
        return result;
    }
    if (delta == 1) return "1 second";
    if (delta > 1) return WithDecimals(delta, delta == std::floor(delta) ? 0 : 1) + " seconds";
    if (delta > 0.1) return WithDecimals(delta * 1e3, 0) + " milliseconds";
    if (delta > 0.01) return WithDecimals(delta * 1e3, 1) + " milliseconds";
    if (delta > 0.001) return WithDecimals(delta * 1e3, 2) + " milliseconds";
    return WithDecimals(delta * 1e6, 0) + " microseconds";
}

void SetAlwaysShowISOTime(bool on) {
    always_show_iso_time = on;
}

std::string TimestampToPrettyTimeDelta(std::optional<int64_t> timestamp, std::string_view just_now_text,
                                       int64_t just_now_threshold, bool show_seconds) {
    int64_t time = timestamp.value_or(0);
    if (always_show_iso_time) return ConvertTimestampToPrettyTime(time);
    if (!show_seconds) just_now_threshold = std::max<int64_t>(just_now_threshold, 60);
    double distance = static_cast<double>(time) - static_cast<double>(GetNow());
    if (std::abs(distance) <= static_cast<double>(just_now_threshold)) return std::string(just_now_text);
    std::string delta = TimeDeltaToPrettyTimeDelta(distance, show_seconds);
    return distance < 0 ? delta + " ago" : "in " + delta;
}

std::string ConvertTimestampToPrettyExpires(std::optional<int64_t> timestamp) {
    if (!timestamp) return "does not expire";
    if (*timestamp == 0) return "unknown expiration";
    return (TimeHasPassed(timestamp) ? "expired " : "expires ") + TimestampToPrettyTimeDelta(timestamp);
}

std::string ConvertMillisecondsToPrettyTime(int64_t milliseconds) {
    int64_t seconds = milliseconds / 1000;
    if (seconds >= 3600)
        return fmt::format("{} {}", ToHumanCount(seconds / 3600, "hour"), ToHumanCount(seconds / 60 % 60, "minute"));
    if (seconds >= 60)
        return fmt::format("{} {}", ToHumanCount(seconds / 60, "minute"), ToHumanCount(seconds % 60, "second"));
    if (seconds >= 1) {
        return WithDecimals(static_cast<double>(milliseconds) / 1000, 1) +
               (milliseconds == 1000 ? " second" : " seconds");
    }
    return std::to_string(milliseconds) + (milliseconds == 1 ? " millisecond" : " milliseconds");
}

std::string ConvertValueRangeToScanbarTimestampsMS(double position, int64_t length) {
    constexpr int64_t SECOND = 1000, MINUTE = 60 * SECOND, HOUR = 60 * MINUTE;
    auto layout = [length](int64_t time) {
        std::string text;
        if (length >= HOUR) text += fmt::format("{}:{}:", time / HOUR, Padded(time % HOUR / MINUTE, 2));
        if (length >= MINUTE && length < HOUR) text += Padded(time / MINUTE, length >= 10 * MINUTE ? 2 : 1) + ":";
        if (length >= MINUTE) {
            text += Padded(time % MINUTE / SECOND, 2);
        } else {
            text += Padded(time / SECOND, length >= 10 * SECOND ? 2 : 1);
        }
        return fmt::format("{}.{}", text, Padded(time % SECOND, 3));
    };
    return fmt::format("{}/{}", layout(std::llround(position)), layout(length));
}

}  // namespace tarvel

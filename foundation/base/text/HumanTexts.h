#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/base/model/Enumerations.h"

namespace tarvel {

// How both programs show numbers, sizes, times and durations to people. "Grouped" means with the thousands separators
// of the user's locale, a comma where it has none. Any thread may call all of these.

// ---- numbers and sizes

std::string ToHumanInt(int64_t number);                           // 1,234,567
std::string ToHumanCount(int64_t number, std::string_view unit);  // "1 file", "2,000 files", for units that take an "s"
std::string ToHumanBytes(std::optional<int64_t> size);            // 512B, 1.5KB, 10KB; "unknown size"

std::string ConvertValueRangeToPrettyString(int64_t value, int64_t range);  // 3/1,200
std::string ConvertValueRangeToBytes(std::optional<int64_t> value, std::optional<int64_t> range);
std::string ConvertIntToPrettyOrdinalString(int64_t number);                     // 22nd, 1,011th
std::string ConvertFloatToPercentage(double fraction);                           // 12.5%
std::string ConvertZoomToPercentage(double zoom);                                // 100%, 33.33%
std::string ConvertResolutionToPrettyString(std::pair<int64_t, int64_t> size);   // 1,920x1,080
std::string ConvertStatusToPrefix(ContentStatus status);                         // "(+) " for pending, ...
std::string ConvertUglyNamespaceToPrettyString(std::string_view tag_namespace);  // "no namespace" for the empty one
std::vector<std::string> ConvertUglyNamespacesToPrettyStrings(std::vector<std::string> namespaces);  // sorted

// The units that editors offer for a size (B to GB) and for a number of pixels.
std::optional<std::string> ConvertIntToUnit(int64_t unit);
std::string ConvertIntToPixels(int64_t unit);
std::optional<int64_t> ConvertPixelsToInt(std::string_view unit);

// ---- times. Timestamps are whole seconds since the epoch.

// "2019/09/18 23:59:08" in local time, or in GMT, which is then said.
std::string ConvertTimestampToPrettyTime(std::optional<int64_t> timestamp, bool in_gmt = false, bool with_time = true);

// A duration in its two largest units, "3 days 4 hours"; the second only when it follows directly and is not zero.
// No value reads "per month", as the bandwidth rules want it.
std::string TimeDeltaToPrettyTimeDelta(std::optional<double> seconds, bool show_seconds = true);

// "5 minutes ago", "in 3 days", or the just-now text within the threshold. With the option "always_show_iso_time" on,
// the time itself. No value counts as the epoch.
std::string TimestampToPrettyTimeDelta(std::optional<int64_t> timestamp, std::string_view just_now_text = "now",
                                       int64_t just_now_threshold = 3, bool show_seconds = true);

// The client's option "always_show_iso_time"; off until the client says otherwise, at start and at each change.
void SetAlwaysShowISOTime(bool on);

std::string ConvertTimestampToPrettyExpires(std::optional<int64_t> timestamp);  // "expires in 3 days"
std::string ConvertMillisecondsToPrettyTime(int64_t milliseconds);              // "1 minute 30 seconds"

// "05.000/12.000": a position in a video and the video's length, in the same layout.
std::string ConvertValueRangeToScanbarTimestampsMS(double position, int64_t length);

}  // namespace tarvel

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// How the options dialog shows and reads decimal numbers. The locale plays no part. Thread-safe.

namespace tarvel::client {

// A finite number; white space around it is ignored.
std::optional<double> ParseDecimal(std::string_view text);

// "0.05,1.0": the shortest form of each that reads back the same, with at least one decimal.
std::string FormatZooms(const std::vector<double>& zooms);

// The zooms above 0, in their order. Nullopt when a piece is not a finite number.
std::optional<std::vector<double>> ParseZooms(std::string_view text);

// The whole percentage of a fraction, rounded down. 0.29 gives 29, although 0.29 * 100 is just below that.
int64_t ToWholePercentage(double fraction);

}  // namespace tarvel::client

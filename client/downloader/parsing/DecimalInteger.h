#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Integers as web pages write them: an optional sign, any number of decimal digits of any script, and white space
// around them. Both functions return std::nullopt for any other string.

namespace tarvel::client {

// The sum in ASCII digits, exact however long the number is.
std::optional<std::string> AddToDecimalInteger(std::string_view text, int64_t delta);

// Also returns std::nullopt for a number that needs more than 64 bits.
std::optional<int64_t> ReadDecimalInteger(std::string_view text);

}  // namespace tarvel::client

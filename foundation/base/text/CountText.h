#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarvel {

// "1 file", "2,000 files". For units whose plural takes an "s".
std::string ToHumanCount(int64_t number, std::string_view unit);

}  // namespace tarvel

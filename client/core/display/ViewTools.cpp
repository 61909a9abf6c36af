#include "client/core/display/ViewTools.h"

#include <array>
#include <charconv>

namespace tarvel::client {

std::string ConvertZoomToPercentage(double zoom) {
    std::array<char, 400> digits;  // enough for every number
    auto end = std::to_chars(digits.begin(), digits.end(), zoom * 100, std::chars_format::fixed, 2).ptr;
    std::string text(digits.begin(), end);
    if (text.ends_with(".00")) text.resize(text.size() - 3);
    return text + "%";
}

}  // namespace tarvel::client

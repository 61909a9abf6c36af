#pragma once

#include <string>
#include <utility>

#include "client/core/display/Colour.h"

// Small questions that several windows ask.

namespace tarvel::client {

std::string ConvertZoomToPercentage(double zoom);  // "100%", "33.33%"

constexpr std::pair<int, int> AddPaddingToDimensions(std::pair<int, int> dimensions, int padding) {
    return {dimensions.first + padding, dimensions.second + padding};
}

// These classify a typed character by its code.
constexpr bool OrdIsSensibleASCII(int code) {
    return code >= 32 && code <= 127;
}
constexpr bool OrdIsAlphaLower(int code) {
    return code >= 'a' && code <= 'z';
}
constexpr bool OrdIsAlphaUpper(int code) {
    return code >= 'A' && code <= 'Z';
}
constexpr bool OrdIsAlpha(int code) {
    return OrdIsAlphaLower(code) || OrdIsAlphaUpper(code);
}
constexpr bool OrdIsNumber(int code) {
    return code >= '0' && code <= '9';
}

constexpr Colour GetAlphaOfColour(Colour colour, int alpha) {
    colour.alpha = alpha;
    return colour;
}

}  // namespace tarvel::client

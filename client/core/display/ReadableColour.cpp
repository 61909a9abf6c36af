#include "client/core/display/ReadableColour.h"

#include <algorithm>
#include <cmath>

namespace tarvel::client {

namespace {

// From 0.05 for black to 1.05 for white. The ratio of two colours is their contrast.
double GetLuminance(const Colour& colour) {
    const auto linear = [](int part) { return std::pow(part / 255.0, 2.2); };
    return 0.2126 * linear(colour.red) + 0.7152 * linear(colour.green) + 0.0722 * linear(colour.blue) + 0.05;
}

}  // namespace

Colour GetReadableColour(Colour text, const Colour& background) {
    constexpr double MIN_CONTRAST_ON_DARK = 7;
    constexpr double MIN_CONTRAST_ON_BRIGHT = 1.4;
    const bool bright = ColourIsBright(background);
    const double limit = GetLuminance(background) * (bright ? 1 / MIN_CONTRAST_ON_BRIGHT : MIN_CONTRAST_ON_DARK);
    const int target = bright ? 0 : 255;
    for (int step = 0; step < 10 && (bright ? GetLuminance(text) > limit : GetLuminance(text) < limit); ++step) {
        for (int* part : {&text.red, &text.green, &text.blue}) *part += (target - *part) / 5;
    }
    return text;
}

}  // namespace tarvel::client

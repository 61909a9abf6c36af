#include "client/core/display/Colour.h"

#include <algorithm>

namespace tarvel::client {

Colour GetLighterDarkerColour(Colour colour, int intensity) {
    if (intensity == 0) return colour;
    const int target = ColourIsBright(colour) ? 0 : 255;
    for (int* part : {&colour.red, &colour.green, &colour.blue}) {
        if (target == 255) *part = std::max(*part, 32);  // black would hardly change
        *part += (target - *part) * std::min(5 * intensity, 100) / 100;
    }
    return colour;
}

Colour GetDifferentLighterDarkerColour(const Colour& colour, int intensity) {
    double green = colour.green;
    if (ColourIsGreyish(colour)) {  // it has no hue that could change
        green *= ColourIsBright(colour) ? 1 - 0.05 * intensity : (1 + 0.05 * intensity) / 2;
    }
    return GetLighterDarkerColour({std::clamp(static_cast<int>(green), 0, 255), colour.blue, colour.red, colour.alpha},
                                  intensity);
}

}  // namespace tarvel::client

#pragma once

#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// A colour as it is stored: each part from 0 to 255.
struct Colour {
    int red = 0;
    int green = 0;
    int blue = 0;
    int alpha = 255;
    bool operator==(const Colour&) const = default;

    JsonValue ToJson() const { return ToJsonList(red, green, blue, alpha); }
    JsonValue ToRGBJson() const { return ToJsonList(red, green, blue); }
    static Colour FromJson(const JsonValue& value) {  // either form
        Colour colour;
        if (AsList(value).size() == 3) {
            ReadJsonList(value, colour.red, colour.green, colour.blue);
        } else {
            ReadJsonList(value, colour.red, colour.green, colour.blue, colour.alpha);
        }
        return colour;
    }
};

// ---- variations, so that what lies beside each other can be told apart

constexpr bool ColourIsBright(const Colour& colour) {
    return (colour.red + colour.green + colour.blue) / 3 > 127;
}
constexpr bool ColourIsGreyish(const Colour& colour) {
    return colour.red / 16 == colour.green / 16 && colour.green / 16 == colour.blue / 16;
}
// Bright colours darken and dark ones lighten, by 5 percent for each step of the intensity.
Colour GetLighterDarkerColour(Colour colour, int intensity = 3);
Colour GetDifferentLighterDarkerColour(const Colour& colour, int intensity = 3);  // of another hue, too

}  // namespace tarvel::client

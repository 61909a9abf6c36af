#pragma once

#include "client/core/stored/PNGObjects.h"

namespace tarvel::client {

// Paints the card of an exported PNG in the desktop's font, with the repository icon. GUI thread only.
class DesktopCardPainter : public CardPainter {
public:
    Resolution MeasureText(const std::string& text, double scale) const override;
    PixelArray Paint(Resolution resolution, const std::vector<Line>& lines) const override;
};

}  // namespace tarvel::client

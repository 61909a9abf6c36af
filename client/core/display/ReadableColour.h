#pragma once

#include "client/core/display/Colour.h"

namespace tarvel::client {

// A text colour that the user chose, changed as far as it takes to read it on this background. The same colours serve
// bright and dark backgrounds, but are chosen for bright ones, where only those that hardly show are changed.
Colour GetReadableColour(Colour text, const Colour& background);

}  // namespace tarvel::client

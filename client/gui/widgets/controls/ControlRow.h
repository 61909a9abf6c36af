#pragma once

#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

// The windows that make up one control, side by side. Unlike a Row it has no border around it, so that the control
// begins where others do.
BetterBoxSizer* ControlRow(const LayoutItems& parts);

}  // namespace tarvel::client

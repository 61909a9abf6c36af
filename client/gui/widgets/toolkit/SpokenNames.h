#pragma once

#include <string_view>

#include "client/gui/widgets/toolkit/Layout.h"

// What a screen reader says where the toolkit leaves a control without a name.

namespace tarvel::client {

// The row or file that a list of our own drawing is at. While it has the focus, a reader speaks each change.
void SetSpokenName(wxWindow* window, std::string_view name);

// For a control that was created before its label. The parts of a composed control all get it.
void SetSpokenLabel(const LayoutItem& control, wxWindow* label);

}  // namespace tarvel::client

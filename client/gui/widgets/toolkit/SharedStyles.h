#pragma once

#include <string>

#include <wx/window.h>

namespace tarvel::client {

// Adds a style class to the window's GTK widget. The CSS text, in which the class is called by the same name, is given
// to GTK once for all windows.
//
// Prefer this to styles of a single widget, such as SetFont, SetBackgroundColour and wxBU_EXACTFIT give it: when GTK
// destroys a widget that has one, it looks through all widgets of the program, which takes milliseconds with 200 pages.
void AddSharedStyle(wxWindow* window, const std::string& style_class, const std::string& css);

void LowerTabs(wxWindow* notebook);  // every notebook gets the same low tabs

}  // namespace tarvel::client

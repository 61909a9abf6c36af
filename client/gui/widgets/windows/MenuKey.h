#pragma once

#include <functional>

#include <wx/window.h>

namespace tarvel::client {

// The Menu key and Shift+F10 open the menu that a right click opens.
void OpenMenuByKey(wxWindow* window, std::function<void()> show_menu);

// For a control whose menu is the same wherever it is clicked.
void OpenMenuByRightClickOrKey(wxWindow* window, const std::function<void()>& show_menu);

}  // namespace tarvel::client

#include "client/gui/widgets/windows/MenuKey.h"

namespace tarvel::client {

void OpenMenuByKey(wxWindow* window, std::function<void()> show_menu) {
    window->Bind(wxEVT_KEY_DOWN, [show_menu = std::move(show_menu)](wxKeyEvent& event) {
        const int key = event.GetKeyCode(), modifiers = event.GetModifiers();
        const bool is_menu_key = ((key == WXK_WINDOWS_MENU || key == WXK_MENU) && modifiers == wxMOD_NONE) ||
                                 (key == WXK_F10 && modifiers == wxMOD_SHIFT);
        is_menu_key ? show_menu() : event.Skip();
    });
}

void OpenMenuByRightClickOrKey(wxWindow* window, const std::function<void()>& show_menu) {
    window->Bind(wxEVT_RIGHT_DOWN, [show_menu](wxMouseEvent&) { show_menu(); });
    OpenMenuByKey(window, show_menu);
}

}  // namespace tarvel::client

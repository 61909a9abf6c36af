#pragma once

#include <functional>
#include <string>
#include <string_view>

#include <wx/menu.h>

// Building and showing menus:
//
//     wxMenu* menu = CreateMenu();
//     AppendMenuItem(menu, "refresh", "Run the search again.", [this] { Refresh(); });
//     AppendSeparator(menu);
//     wxMenu* copy = AppendSubmenu(menu, "copy");
//     …
//     ShowPopupMenu(this, menu);
//
// Any text may be a label. Callbacks belong to the menu and end with it. GUI thread only.

namespace tarvel::client {

using MenuCallback = std::function<void()>;

wxMenu* CreateMenu();
// For a menu that was taken out of a menu bar. Safe while one of its callbacks is running.
void DestroyMenu(wxMenu* menu);

void AppendMenu(wxMenu* menu, wxMenu* submenu, std::string_view label);  // takes over the submenu
wxMenu* AppendSubmenu(wxMenu* menu, std::string_view label);             // a new, empty one

// The description is the item's text for the status bar.
wxMenuItem* AppendMenuItem(wxMenu* menu, std::string_view label, std::string_view description, MenuCallback callback);
wxMenuItem* AppendMenuCheckItem(wxMenu* menu, std::string_view label, std::string_view description, bool initial_value,
                                MenuCallback callback);
wxMenuItem* AppendMenuBitmapItem(wxMenu* menu, std::string_view label, std::string_view description,
                                 const wxBitmap& bitmap, MenuCallback callback);
wxMenuItem* AppendMenuLabel(wxMenu* menu, std::string_view label, std::string_view description = {});  // no action
void AppendSeparator(wxMenu* menu);  // never first, and never twice in a row
void BindMenuItem(wxMenu* menu, wxMenuItem* item, MenuCallback callback);

// Never empty and without mnemonics; tabs and line breaks become blanks, and a very long label is cut.
std::string SanitiseLabel(std::string_view label);

// Shows the menu unless it is empty, and destroys it. It appears at the mouse if that is over the window, else at the
// window. The chosen callback runs after the menu has closed, before this returns, and only if the window still exists.
void ShowPopupMenu(wxWindow* window, wxMenu* menu);

// Whether a popup menu or a menu of the menu bar is open.
bool MenuIsOpen();
void MenubarMenuIsOpen();
void MenubarMenuIsClosed();

}  // namespace tarvel::client

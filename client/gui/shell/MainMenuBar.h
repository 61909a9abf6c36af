#pragma once

#include <array>
#include <functional>
#include <set>

#include "client/gui/shell/menus/Menus.h"

class wxMenuBar;

namespace tarvel::client {

// In the order of the bar.
enum class MenuName { FILE, UNDO, PAGES, DATABASE, PENDING, NETWORK, SERVICES, HELP };

// Keeps the main window's menus up to date. A topic marks a menu dirty, and it is made anew soon after; what menus need
// from the database is read on a worker first, so they work while the database is busy. GUI thread only.
class MainMenuBar {
public:
    explicit MainMenuBar(FrameGUI& frame);

    void DirtyMenu(MenuName name);
    void RefreshMenu();  // rebuilds the dirty menus, unless a menu is open or the window is minimised
    void CloseMenus();   // call it before the window is destroyed: an open menu tells it when it closes

    wxMenu* GetMenu(MenuName name) const;  // null while it is not in the bar

private:
    // A read whose result goes into data_. Notices that come while it runs cause one more read.
    struct Reload {
        bool running = false;
        bool again = false;
    };

    void Subscribe();
    void ReloadFolderNames();
    void ReloadPendingCounts();
    template <class Read, class Store>
    void RunReload(Reload& reload, MenuName name, Read read, Store store);
    void Rebuild(MenuName name);
    void EventMenuOpenOrClose(wxMenuEvent& event);

    FrameGUI& frame_;
    wxMenuBar* const bar_;
    MenuData data_;
    Reload folder_names_reload_, pending_counts_reload_;
    std::map<MenuName, wxMenu*> menus_;  // those in the bar
    std::set<MenuName> dirty_menus_;
    std::set<const wxMenu*> open_menus_;
    bool refresh_is_due_ = false;
};

}  // namespace tarvel::client

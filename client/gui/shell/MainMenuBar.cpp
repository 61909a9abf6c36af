#include "client/gui/shell/MainMenuBar.h"

#include <gtk/gtk.h>
#include <wx/menu.h>

#include "client/controller/sessions/GUISession.h"
#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

struct MenuKind {
    MenuName name;
    const char* label;
    void (*fill)(wxMenu*, FrameGUI&, const MenuData&);
};
constexpr std::array<MenuKind, 8> MENU_ORDER = {{
    {MenuName::FILE, "&file", FillFileMenu},
    {MenuName::UNDO, "&undo", FillUndoMenu},
    {MenuName::PAGES, "&pages", FillPagesMenu},
    {MenuName::DATABASE, "&database", FillDatabaseMenu},
    {MenuName::PENDING, "&pending", FillPendingMenu},
    {MenuName::NETWORK, "&network", FillNetworkMenu},
    {MenuName::SERVICES, "&services", FillServicesMenu},
    {MenuName::HELP, "&help", FillHelpMenu},
}};

// Removes the submenus that have no items, and the separators that then separate nothing.
void Prune(wxMenu* menu) {
    wxMenuItem* previous = nullptr;
    for (wxMenuItem* item : std::vector<wxMenuItem*>(menu->GetMenuItems().begin(), menu->GetMenuItems().end())) {
        if (item->IsSubMenu()) Prune(item->GetSubMenu());
        const bool is_empty = item->IsSubMenu() && item->GetSubMenu()->GetMenuItemCount() == 0;
        if (is_empty || (item->IsSeparator() && (!previous || previous->IsSeparator()))) {
            menu->Destroy(item);
        } else {
            previous = item;
        }
    }
    if (previous && previous->IsSeparator()) menu->Destroy(previous);
}

}  // namespace

MainMenuBar::MainMenuBar(FrameGUI& frame) : frame_(frame), bar_(new wxMenuBar) {
    for (const MenuKind& kind : MENU_ORDER) Rebuild(kind.name);
    frame_.SetMenuBar(bar_);
    frame_.Bind(wxEVT_MENU_OPEN, [this](wxMenuEvent& event) { EventMenuOpenOrClose(event); });
    frame_.Bind(wxEVT_MENU_CLOSE, [this](wxMenuEvent& event) { EventMenuOpenOrClose(event); });
    Subscribe();
    ReloadFolderNames();
    ReloadPendingCounts();
}

void MainMenuBar::Subscribe() {
    using enum MenuName;
    auto rebuild_on = [this](const Topic<>& topic, std::vector<MenuName> names) {
        frame_.tasks().Subscribe(topic, [this, names] {
            for (MenuName name : names) DirtyMenu(name);
        });
    };
    rebuild_on(topic::notify_new_options, {FILE, PAGES, DATABASE, NETWORK, SERVICES, HELP});
    rebuild_on(topic::notify_new_colourset, {HELP});
    rebuild_on(topic::notify_new_pages, {PAGES});
    rebuild_on(topic::notify_new_sessions, {PAGES});
    rebuild_on(topic::notify_new_permissions, {PAGES, SERVICES, NETWORK});
    rebuild_on(topic::notify_new_services_gui, {PAGES, SERVICES, NETWORK, PENDING});
    rebuild_on(topic::notify_new_undo, {UNDO});
    frame_.tasks().Subscribe(topic::notify_new_import_folders, [this] { ReloadFolderNames(); });
    frame_.tasks().Subscribe(topic::notify_new_export_folders, [this] { ReloadFolderNames(); });
    frame_.tasks().Subscribe(topic::notify_new_pending, [this] { ReloadPendingCounts(); });
}

template <class Read, class Store>
void MainMenuBar::RunReload(Reload& reload, MenuName name, Read read, Store store) {
    reload.again = reload.running;
    if (std::exchange(reload.running, true)) return;
    auto then = [=, this, &reload](auto result) {
        store(std::move(result));
        DirtyMenu(name);
        if (reload.again) RunReload(reload, name, read, store);
    };
    frame_.tasks().Run("read for a menu", read, std::function<void(std::invoke_result_t<Read>)>(then),
                       {.finally = [&reload] { reload.running = false; }});
}

void MainMenuBar::ReloadFolderNames() {
    auto read = [&db = frame_.context().db()] {
        return std::pair(db.Read(action::serialisable_names, SERIALISABLE_TYPE_IMPORT_FOLDER),
                         db.Read(action::serialisable_names, SERIALISABLE_TYPE_EXPORT_FOLDER));
    };
    RunReload(folder_names_reload_, MenuName::FILE, read, [this](auto names) {
        std::tie(data_.import_folder_names, data_.export_folder_names) = std::move(names);
    });
}

void MainMenuBar::ReloadPendingCounts() {
    RunReload(
        pending_counts_reload_, MenuName::PENDING,
        [&db = frame_.context().db()] { return db.Read(action::nums_pending); },
        [this](auto counts) { data_.nums_pending = std::move(counts); });
}

void MainMenuBar::DirtyMenu(MenuName name) {
    dirty_menus_.insert(name);
    if (!std::exchange(refresh_is_due_, true)) frame_.tasks().Post([this] { RefreshMenu(); });
}

void MainMenuBar::RefreshMenu() {
    refresh_is_due_ = false;
    if (frame_.IsIconized() || dirty_menus_.empty()) return;
    if (MenuIsOpen()) {
        refresh_is_due_ = true;
        frame_.tasks().CallLater(0.5, "refresh menus", [this] { RefreshMenu(); });
        return;
    }
    for (MenuName name : std::exchange(dirty_menus_, {})) ReportErrors([&] { Rebuild(name); });
}

void MainMenuBar::CloseMenus() {
    gtk_menu_shell_cancel(GTK_MENU_SHELL(bar_->GetHandle()));
}

void MainMenuBar::Rebuild(MenuName name) {
    const MenuKind& kind = MENU_ORDER[static_cast<size_t>(name)];
    const wxString label = name == MenuName::PENDING ? ToWx(GetPendingMenuLabel(data_)) : wxString(kind.label);
    const size_t position = std::distance(menus_.begin(), menus_.lower_bound(name));
    if (name == MenuName::PENDING && TG::currently_uploading_pending) {
        // The entry stays, so that the user can watch the count go down.
        if (!menus_.contains(name)) return;
        bar_->SetMenuLabel(position, label);
        bar_->EnableTop(position, false);
        return;
    }
    std::unique_ptr<wxMenu> menu(CreateMenu());
    kind.fill(menu.get(), frame_, data_);
    Prune(menu.get());
    if (menus_.erase(name)) DestroyMenu(bar_->Remove(position));
    if (menu->GetMenuItemCount() == 0) return;
    menus_[name] = menu.get();
    bar_->Insert(position, menu.release(), label);
}

wxMenu* MainMenuBar::GetMenu(MenuName name) const {
    return menus_.contains(name) ? menus_.at(name) : nullptr;
}

void MainMenuBar::EventMenuOpenOrClose(wxMenuEvent& event) {
    event.Skip();
    const bool is_of_bar =
        std::ranges::any_of(menus_, [&](const auto& entry) { return entry.second == event.GetMenu(); });
    if (event.GetEventType() == wxEVT_MENU_OPEN && is_of_bar) {
        open_menus_.insert(event.GetMenu());
        MenubarMenuIsOpen();
    } else if (open_menus_.erase(event.GetMenu()) && open_menus_.empty()) {
        MenubarMenuIsClosed();
    }
}

}  // namespace tarvel::client

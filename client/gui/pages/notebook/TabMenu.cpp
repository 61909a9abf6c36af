#include "client/gui/pages/notebook/TabMenu.h"

#include "client/controller/sessions/SessionStore.h"
#include "client/gui/pages/notebook/NotebookSessions.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/Menus.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

namespace {

// Tabs may come and go while the menu or a question is open, so the commands look their tab up again each time.
class TabMenu {
public:
    TabMenu(PagesNotebook& notebook, NotebookTab* tab) : notebook_(notebook), tab_(tab) {}

    void Show() {
        if (tab_) AppendCloseItems();
        AppendSeparator(menu_);
        if (tab_) Add("rename page", "Rename this page.", [this] { Rename(); });
        AppendMenuItem(menu_, "new page", "Choose a new page.", [this] { notebook_.ChooseNewPage(); });
        if (tab_) {
            Add("new page here", "Choose a new page.", [this] { notebook_.ChooseNewPage(GetIndex()); });
            AppendArrangeItems();
        }
        AppendSessionItems();
        ShowPopupMenu(&notebook_, menu_);
    }

private:
    bool IsTabThere() const { return !alive_.expired() && notebook_.GetIndex(tab_); }
    int GetIndex() const { return *notebook_.GetIndex(tab_); }
    int GetLastIndex() const { return notebook_.GetNumTabs() - 1; }
    bool Ask(std::string_view question) { return Confirm(&notebook_, question) && IsTabThere(); }

    void Add(std::string_view label, std::string_view help, MenuCallback command, wxMenu* menu = nullptr) {
        AppendMenuItem(menu ? menu : menu_, label, help, [this, command] {
            if (IsTabThere()) command();
        });
    }

    void AppendCloseItems() {
        Add("close page", "Close this page.", [this] { notebook_.ClosePage(tab_); });
        if (GetLastIndex() > 0) {
            Add("close other pages", "Close all pages but this one.",
                [this] { CloseOthers("Close all other pages?", true, true); });
        }
        if (GetIndex() > 0) {
            Add("close pages to the left", "Close all pages to the left of this one.",
                [this] { CloseOthers("Close all pages to the left?", true, false); });
        }
        if (GetIndex() < GetLastIndex()) {
            Add("close pages to the right", "Close all pages to the right of this one.",
                [this] { CloseOthers("Close all pages to the right?", false, true); });
        }
    }

    void AppendArrangeItems() {
        const int index = GetIndex(), last = GetLastIndex();
        AppendSeparator(menu_);
        if (index > 1) Add("move to left end", "Move this page all the way to the left.", [this] { MoveTo(0); });
        if (index > 0) Add("move left", "Move this page one to the left.", [this] { MoveTo(GetIndex() - 1); });
        if (index < last) Add("move right", "Move this page one to the right.", [this] { MoveTo(GetIndex() + 1); });
        if (index < last - 1) {
            Add("move to right end", "Move this page all the way to the right.", [this] { MoveTo(GetLastIndex()); });
        }
        if (last > 0) {
            AppendSeparator(menu_);
            Add("sort pages by most files first", "Sort these pages according to how many files they appear to have.",
                [this] { notebook_.SortPagesByFileCount(true); });
            Add("sort pages by fewest files first", "Sort these pages according to how few files they appear to have.",
                [this] { notebook_.SortPagesByFileCount(false); });
        }
        AppendSeparator(menu_);
        Add("send this page down to a new page of pages", "Make a new page of pages and put this page in it.",
            [this] { SendToNewPageOfPages({tab_}, GetIndex()); });
        if (index < last) {
            Add("send pages to the right to a new page of pages",
                "Make a new page of pages and put all the pages to the right into it.", [this] {
                    if (!Ask("Send all pages to the right to a new page of pages?")) return;
                    SendToNewPageOfPages(GetOthers(false, true), notebook_.GetNumTabs());
                });
        }
        if (auto* nested = dynamic_cast<PagesNotebook*>(tab_); nested && nested->GetNumTabs() > 0) {
            AppendSeparator(menu_);
            Add("refresh all this page's pages", "Command every page below this one to refresh.",
                [nested] { nested->RefreshAllPages(); });
        }
    }

    void AppendSessionItems() {
        const auto catalogue = notebook_.shared().sessions->GetCatalogue();
        auto* nested = dynamic_cast<PagesNotebook*>(tab_);
        if (!catalogue->names.empty() || nested) AppendSeparator(menu_);
        if (!catalogue->names.empty()) {
            wxMenu* append = AppendSubmenu(menu_, "append session");
            for (const std::string& name : catalogue->names) {
                AppendMenuItem(append, name, "Load this session here.",
                               [this, name] { AppendGUISession(notebook_, name); });
            }
        }
        if (!nested) return;
        constexpr char HELP[] = "Save this page of pages to the session.";
        wxMenu* save = AppendSubmenu(menu_, "save this page of pages to a session");
        for (const std::string& name : catalogue->names) {
            if (!IsReservedSessionName(name)) Add(name, HELP, [nested, name] { SaveGUISession(*nested, name); }, save);
        }
        Add("create a new session", HELP, [nested] { SaveGUISessionAs(*nested, nested->GetPageName()); }, save);
    }

    std::vector<NotebookTab*> GetOthers(bool left, bool right) const {
        std::vector<NotebookTab*> tabs;
        const int own_index = GetIndex();
        for (int index = 0; index <= GetLastIndex(); ++index) {
            if ((left && index < own_index) || (right && index > own_index)) tabs.push_back(notebook_.GetTab(index));
        }
        return tabs;
    }

    void CloseOthers(std::string_view question, bool left, bool right) {
        if (Ask(question)) notebook_.ClosePages(GetOthers(left, right));
    }

    void Rename() {
        const auto name = EnterText(&notebook_, "Enter the new name.", {.default_text = tab_->GetPageName()});
        if (!name || !IsTabThere()) return;
        tab_->SetPageName(*name);
        notebook_.shared().context.publisher().pub(topic::refresh_page_name, tab_->GetPageKey());
    }

    void MoveTo(int index) { notebook_.MovePageHere(tab_, index, notebook_.GetSelection() == GetIndex()); }

    void SendToNewPageOfPages(const std::vector<NotebookTab*>& tabs, int index) {
        PagesNotebook* destination = notebook_.NewPagesNotebook("pages", false, {.forced_insertion_index = index});
        for (NotebookTab* tab : tabs) destination->MovePageHere(tab, destination->GetNumTabs(), false);
    }

    PagesNotebook& notebook_;
    NotebookTab* const tab_;
    const std::weak_ptr<const void> alive_ = notebook_.tasks().token();
    wxMenu* const menu_ = CreateMenu();
};

}  // namespace

void ShowTabMenu(PagesNotebook& notebook, NotebookTab* tab) {
    TabMenu(notebook, tab).Show();
}

}  // namespace tarvel::client

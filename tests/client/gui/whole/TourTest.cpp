#include <fmt/ranges.h>
#include <wx/notebook.h>

#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/pages/thumbnails/MediaPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/controls/ListBook.h"
#include "client/gui/widgets/windows/Panels.h"
#include "tests/client/gui/whole/SmallLibrary.h"
#include "tests/support/gui/LayoutCheck.h"

namespace tarvel::test {
namespace {

// Opens everything that the menus lead to, turns to every tab, follows the buttons that open further editors, and
// checks each layout. Questions are cancelled. With TARVEL_SCREENSHOTS=NAME it saves a picture of each window.
class Tour : public SmallLibrary {
protected:
    Tour() {
        OnEveryOtherDialogAndMenu(
            [this](wxDialog& dialog) {
                const wxWeakRef<wxDialog> weak = &dialog;
                Visit(dialog);
                if (weak) Dismiss(*weak);
            },
            [](wxMenu&) {});
    }
    ~Tour() override {
        OnEveryOtherDialogAndMenu(Dismiss, [](wxMenu&) {});
    }

    void VisitMenu(const std::string& title) {
        int num_visited = 0;
        for (const MenuPath& path : ListMenuBarCommands()) {
            if (path.front() != title) continue;
            SCOPED_TRACE(fmt::format("{}", fmt::join(path, " > ")));
            ChooseFromMenuBar(path);
            VisitWhatOpened();
            ++num_visited;
        }
        EXPECT_GT(num_visited, 0);
    }

    void VisitWhatOpened() {
        WaitUntilQuiet();
        for (const wxWeakRef<wxTopLevelWindow> frame : ListOtherFrames()) {
            if (frame) Visit(*frame);
            if (frame) frame->Close();
        }
        CloseAboutWindow();
        client::Page* page = client().main_window().GetCurrentPage();
        if (page && visited_.insert("page " + page->GetPageName()).second)
            Look(*main_frame(), "page " + page->GetPageName());
        EXPECT_THAT(client().TakeErrors(), testing::IsEmpty());
    }

private:
    void Visit(wxTopLevelWindow& window) {
        const std::string title = window.GetTitle().utf8_string();
        // Questions share their titles.
        const std::string texts = GetTexts(window);
        if (!visited_.insert(texts.substr(0, texts.find('\n', title.size() + 1))).second) return;
        SCOPED_TRACE(title);
        const wxWeakRef<wxWindow> weak = &window;
        WaitUntilQuiet();
        if (weak) VisitPage(window, title);
    }

    // A window or a page of a book, with the books in it.
    void VisitPage(wxWindow& page, const std::string& name) {
        const wxWeakRef<wxWindow> weak = &page;
        Look(*wxGetTopLevelParent(&page), name);
        if (weak) FollowButtons(page);
        if (!weak) return;
        if (auto books = FindAll<client::ListBook>(page); !books.empty()) {
            for (size_t i = 1; i < books[0]->GetPageCount(); ++i) {
                books[0]->SelectDown();
                VisitPage(*books[0]->GetCurrentPage(), fmt::format("{} {}", name, i));
            }
        }
        for (const wxWeakRef<wxNotebook> book : FindAll<wxNotebook>(page)) {
            for (size_t i = 0; book && book->IsShownOnScreen() && i < book->GetPageCount(); ++i) {
                if (!visited_books_.emplace(name, book->GetPageText(i).utf8_string()).second ||
                    book->GetSelection() == static_cast<int>(i))
                    continue;
                book->SetSelection(i);
                VisitPage(*book->GetPage(i), fmt::format("{} {}", name, book->GetPageText(i).utf8_string()));
            }
        }
    }

    void FollowButtons(wxWindow& page) {
        for (const wxWeakRef<wxButton> button : FindAll<wxButton>(page)) {
            if (!button || !button->IsEnabled()) continue;
            const wxString label = button->GetLabelText();
            if (label == "add" || label.StartsWith("edit") || label.EndsWith("options")) Click(*button);
        }
    }

    void Look(wxWindow& window, std::string name) {
        const wxWeakRef<wxWindow> weak = &window;
        CheckLayout(window);
        const auto scrolls_sideways = [](const auto* panel) {
            return panel->GetContentSize().x > panel->GetClientSize().x;
        };
        EXPECT_TRUE(WaitFor([&] {
            return !weak || std::ranges::none_of(FindAll<client::ResizingScrolledPanel>(window), scrolls_sideways);
        })) << "It scrolls sideways.";
        const char* prefix = getenv("TARVEL_SCREENSHOTS");
        if (!prefix || !weak || !window.IsShown()) return;
        std::ranges::replace_if(name, [](unsigned char c) { return !std::isalnum(c); }, '-');
        const int number = ++screenshots_[name];
        Screenshot(window,
                   number == 1 ? fmt::format("{}-{}", prefix, name) : fmt::format("{}-{}-{}", prefix, name, number));
    }

    std::set<std::string> visited_;
    std::set<std::pair<std::string, std::string>> visited_books_;
    std::map<std::string, int> screenshots_;
};

// Each suite is a process of its own, so these run side by side.
using TourOfFiles = Tour;
using TourOfPages = Tour;
using TourOfNetwork = Tour;

TEST_F(TourOfFiles, FileAndDatabaseMenus) {
    VisitMenu("file");
    VisitMenu("database");
}

TEST_F(TourOfNetwork, NetworkAndServicesMenus) {
    VisitMenu("network");
    VisitMenu("services");
}

TEST_F(TourOfPages, PagesAndHelpMenus) {
    VisitMenu("pages");
    VisitMenu("help");
}

TEST_F(TourOfPages, ThumbnailMenu) {
    const auto open_menu = [this](std::function<void(wxMenu&)> steps) {
        client().main_window().notebook().NewPageQuery({client::LOCAL_FILE_SERVICE_KEY, hashes_});
        WaitUntilQuiet();
        auto& grid = Find<client::MediaPanel>(*client().main_window().GetCurrentPage());
        WaitUntilPainted(grid);
        SendMouseEvent(grid, wxEVT_LEFT_DOWN, {50, 50});
        SendMouseEvent(grid, wxEVT_LEFT_UP, {50, 50});
        SendMouseEvent(grid, wxEVT_LEFT_DOWN, {200, 50}, wxMOD_CONTROL);
        SendMouseEvent(grid, wxEVT_LEFT_UP, {200, 50}, wxMOD_CONTROL);
        OnNextMenu(std::move(steps));
        SendMouseEvent(grid, wxEVT_RIGHT_DOWN, {50, 50});
        SendMouseEvent(grid, wxEVT_RIGHT_UP, {50, 50});
    };
    std::vector<MenuPath> paths;
    open_menu([&](wxMenu& menu) { paths = ListCommands(menu); });
    EXPECT_GT(paths.size(), 20);
    for (const MenuPath& path : paths) {
        SCOPED_TRACE(fmt::format("{}", fmt::join(path, " > ")));
        client().main_window().notebook().CloseCurrentPage(false);
        open_menu([&](wxMenu& menu) {
            if (FindMenuItem(menu, path)) ChooseMenuItem(menu, path);
        });
        VisitWhatOpened();
    }
}

}  // namespace
}  // namespace tarvel::test

#include "client/gui/shell/menus/UITest.h"

#include <deque>

#include <wx/textctrl.h>
#include <wx/uiaction.h>

#include "client/core/ClientConstants.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {
namespace {

class Tour : public std::enable_shared_from_this<Tour> {
public:
    explicit Tour(FrameGUI& frame) : frame_(frame), top_(frame.notebook()) {
        AddPageSteps();
        AddSearchSteps();
    }

    void Continue() {
        if (steps_.empty()) return;
        frame_.tasks().CallLater(steps_.front().first, "ui test", [self = shared_from_this()] {
            self->steps_.front().second();
            self->steps_.pop_front();
            self->Continue();
        });
    }

private:
    static constexpr NewPageOptions DEEPEST{.on_deepest_notebook = true};

    void After(double seconds, std::function<void()> step) { steps_.emplace_back(seconds, std::move(step)); }

    void AddPageSteps() {
        After(0, [this] { Remember(top_.NewPagesNotebook("pages", true, DEEPEST)); });
        After(0.25, [this] { NewSearchPage(top_, DEEPEST); });
        After(0.25, [this] { top_.NewPagesNotebook("pages", true, DEEPEST); });
        After(0.25, [this] { InOwnNotebook([](PagesNotebook& own) { NewSearchPage(own, {}); }); });
        After(0.25, [this] { InOwnNotebook([](PagesNotebook& own) { own.NewPageDuplicateFilter(); }); });
        After(0.25, [this] { InOwnNotebook([](PagesNotebook& own) { own.NewPageImportGallery(); }); });
        After(0.25, [this] { InOwnNotebook([](PagesNotebook& own) { own.NewPageImportSimpleDownloader(); }); });
        After(0.25, [this] { InOwnNotebook([](PagesNotebook& own) { own.NewPageImportMultipleWatcher(); }); });
        After(0.25, [this] { InOwnNotebook([](PagesNotebook& own) { own.NewPageImportURLs(); }); });
        After(4, [this] { InOwnNotebook([](PagesNotebook& own) { own.CloseCurrentPage(false); }); });
        After(0.5, [this] { InOwnNotebook([this](PagesNotebook&) { top_.UnclosePage(); }); });

        constexpr int NUM_TABS = 9;  // the eight above, and the blank page
        for (int i = 0; i < NUM_TABS; ++i) {
            After(i == 0 ? 1.5 : 0.25, [this] {
                InOwnNotebook([](PagesNotebook& own) {
                    if (NotebookTab* last = own.GetTab(own.GetNumTabs() - 1))
                        own.ClosePage(last, PagesNotebook::Close::WITHOUT_ASKING);
                });
            });
        }
        After(0.25, [this] { CloseOwnTab(); });
        After(0.25, [this] { frame_.closed_pages().DeleteAllClosedPages(); });
    }

    void AddSearchSteps() {
        After(5, [this] { Remember(NewSearchPage(top_, DEEPEST)); });
        After(0.5, [this] { frame_.ProcessApplicationCommand(ApplicationCommand("set_search_focus")); });
        for (char letter : std::string_view("test phrase")) After(0.1, [this, letter] { Press(letter); });
        After(0, [this] { Press(WXK_RETURN); });
        // Further down the list, Return would open the dialog of a system predicate.
        for (int downs = 0; downs < 3; ++downs) {
            for (int i = 0; i < downs; ++i) After(0.5, [this] { Press(WXK_DOWN); });
            After(1, [this] { Press(WXK_RETURN); });
        }
        After(1, [this] { CloseOwnTab(); });
    }

    static Page* NewSearchPage(PagesNotebook& notebook, const NewPageOptions& options) {
        PageQuery query{LOCAL_FILE_SERVICE_KEY};
        query.page_name = "test";
        return notebook.NewPageQuery(query, options);
    }

    // The user can close or move a tab between two steps, so it is looked up by its key.
    void Remember(const NotebookTab* tab) { own_key_ = tab ? std::optional(tab->GetPageKey()) : std::nullopt; }
    NotebookTab* FindOwnTab() const { return own_key_ ? top_.GetPageFromPageKey(*own_key_) : nullptr; }

    void InOwnNotebook(const std::function<void(PagesNotebook&)>& act) const {
        if (auto* own = dynamic_cast<PagesNotebook*>(FindOwnTab())) act(*own);
    }

    void CloseOwnTab() const {
        if (NotebookTab* tab = FindOwnTab())
            PagesNotebook::GetNotebookOf(tab)->ClosePage(tab, PagesNotebook::Close::WITHOUT_ASKING);
    }

    // A simulated key goes to whichever window has the focus, which may be another program's.
    void Press(int key) const {
        const bool in_text_box = frame_.IsActive() && dynamic_cast<wxTextCtrl*>(wxWindow::FindFocus());
        if (in_text_box && own_key_ && frame_.IsCurrentPage(*own_key_)) wxUIActionSimulator().Char(key);
    }

    FrameGUI& frame_;
    PagesNotebook& top_;
    std::deque<std::pair<double, std::function<void()>>> steps_;  // each with the seconds before it
    std::optional<Bytes> own_key_;
};

}  // namespace

void RunUITest(FrameGUI& frame) {
    std::make_shared<Tour>(frame)->Continue();
}

}  // namespace tarvel::client

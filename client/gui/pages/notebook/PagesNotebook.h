#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <wx/notebook.h>

#include "client/gui/pages/notebook/NotebookTab.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class ClosedPages;
class Page;
class SessionStore;
struct PageQuery;

namespace topic {
inline constexpr Topic<> notify_new_pages{"notify_new_pages"};  // the number of open pages changed
}

// What all notebooks of the main window share. It outlives them.
struct NotebookContext {
    GUIContext& context;
    ClosedPages& closed_pages;
    std::shared_ptr<SessionStore> sessions;
};

// Where a new tab goes.
struct NewPageOptions {
    std::optional<int> forced_insertion_index = {};
    bool on_deepest_notebook = false;  // in the innermost page of pages that is selected
    bool select_page = true;
};

// The tabs of the main window. A tab is a Page or another PagesNotebook, which the user knows as a "page of pages".
// Sessions are in NotebookSessions.h, the mouse in TabMouse.h and the menu in TabMenu.h. GUI thread only.
class PagesNotebook : public wxNotebook, public NotebookTab {
public:
    static constexpr size_t MAX_TOTAL_PAGES = 200;

    PagesNotebook(wxWindow* parent, const NotebookContext& shared, std::string name);
    ~PagesNotebook() override;

    const NotebookContext& shared() const { return shared_; }
    WindowTasks& tasks() { return tasks_; }

    // ---- new pages. A page is refused (null) while the main window is minimised, or by the user at the page limit.

    Page* NewPage(ManagementControllerPtr management_controller, std::vector<Hash> initial_hashes = {},
                  const NewPageOptions& options = {});
    Page* NewPageQuery(const PageQuery& query, const NewPageOptions& options = {});
    Page* NewPageImportURLs(std::optional<std::string> page_name = {}, const NewPageOptions& options = {});
    Page* NewPageImportMultipleWatcher(std::optional<std::string> page_name = {},
                                       const std::optional<std::string>& url = {}, const NewPageOptions& options = {});
    Page* NewPageImportGallery(const NewPageOptions& options = {});
    Page* NewPageImportSimpleDownloader(const NewPageOptions& options = {});
    Page* NewPageDuplicateFilter(const NewPageOptions& options = {});
    Page* NewPagePetitions(const ServiceKey& service_key, const NewPageOptions& options = {});
    PagesNotebook* NewPagesNotebook(std::string name = "pages", bool give_it_a_blank_page = true,
                                    const NewPageOptions& options = {});

    void ChooseNewPage(std::optional<int> insertion_index = std::nullopt);  // shows DialogPageChooser
    void ChooseNewPageForDeepestNotebook() { GetDeepestNotebook().ChooseNewPage(); }

    // A page of the key, else of the name, preferring the current page; a new one if there is none.
    Page* GetOrMakeURLImportPage(const std::optional<std::string>& desired_page_name,
                                 const std::optional<Bytes>& desired_page_key, bool select_page = true);
    Page* GetOrMakeMultipleWatcherPage(const std::optional<std::string>& desired_page_name,
                                       const std::optional<Bytes>& desired_page_key, bool select_page = true);
    // Adds the files to the first page of that name, which is made if there is none.
    Page* PresentImportedFilesToPage(const std::vector<Hash>& hashes, const std::string& page_name);

    // Builds the tabs of a session. A tab that cannot be built is reported and skipped.
    void AppendSessionPageTuples(PageTuples page_tuples);

    // ---- closing. A polite close lets a page object; each returns false at the first tab that stays.

    enum class Close { POLITELY, WITHOUT_ASKING, FOR_GOOD };  // the last cannot be undone
    bool ClosePage(NotebookTab* tab, Close how = Close::POLITELY);
    bool ClosePages(const std::vector<NotebookTab*>& tabs, Close how = Close::POLITELY);  // last first
    void CloseCurrentPage(bool polite = true);
    // Puts back the closed tab with this key, or else the most recent one. For the top notebook.
    void UnclosePage(const std::optional<Bytes>& page_key = std::nullopt);
    std::optional<std::string> GetTestAbleToCloseStatement() const;

    // ---- arranging

    // Moves a tab of any notebook to this one. The index is the one that it has afterwards.
    void MovePageHere(NotebookTab* tab, int index, bool follow);
    void SortPagesByFileCount(bool most_first);
    void ShowPage(NotebookTab* tab);  // selects the tabs that lead to it
    void RefreshAllPages();
    void RefreshPageName(const std::optional<Bytes>& page_key = std::nullopt);  // the tab that leads to it, or all

    // ---- looking up

    NotebookTab* GetTab(int index) const;  // null for an index out of range
    std::optional<int> GetIndex(const NotebookTab* tab) const;
    int GetNumTabs() const { return static_cast<int>(GetPageCount()); }
    std::vector<NotebookTab*> GetPages() const;  // the tabs of this level
    std::vector<Page*> GetMediaPages() const;    // at any depth, in tab order
    size_t GetNumPages() const { return GetMediaPages().size(); }
    Page* GetCurrentMediaPage() const;  // null when there is none
    PagesNotebook& GetDeepestNotebook();
    PagesNotebook& GetTopNotebook();
    static PagesNotebook* GetNotebookOf(NotebookTab* tab);   // null for the top notebook and for a closed tab
    NotebookTab* GetPageFromPageKey(const Bytes& page_key);  // this notebook, one below it, or null
    bool HasPageKey(const Bytes& page_key) const;            // of a tab below this notebook
    bool HasMediaPageName(const std::string& page_name) const;
    bool HasURLImportPage() const;
    bool HasMultipleWatcherPage() const;

    // ---- NotebookTab
    wxWindow* GetWindow() override { return this; }
    std::string GetPageName() const override { return name_; }
    void SetPageName(std::string name) override { name_ = std::move(name); }
    const Bytes& GetPageKey() const override { return page_key_; }
    std::vector<Bytes> GetPageKeys() const override;
    FileSummary GetNumFileSummary() const override;
    std::string GetPrettyStatus() const override;
    bool IsImporter() const override { return false; }
    PageTuple GetPageTuple() const override;
    JsonMap GetAPIInfoDict(bool /*simple*/) const override { return {}; }
    JsonMap GetSessionAPIInfoDict(bool is_selected) const override;
    void PageShown() override;
    void PageHidden() override;
    void TestAbleToClose() override;
    void CleanBeforeClose() override;
    void CleanBeforeDestroy() override;

private:
    NotebookTab* GetSelectedTab() const { return GetTab(GetSelection()); }
    size_t AdmitPages(size_t count);
    int TakeInsertionIndex(std::optional<int> forced_index);
    int GetDefaultInsertionIndex() const;
    void InsertTab(NotebookTab* tab, int index, bool select);
    void RemoveTab(NotebookTab* tab);
    void UpdateView();  // shows the selected page and hides the others, in all notebooks of the main window
    void PassFocusToPage();
    bool CloseTab(NotebookTab* tab, Close how);
    Page* MakePage(ManagementControllerPtr management_controller, std::vector<Hash> initial_hashes, bool build);
    void AppendTuples(PageTuples& page_tuples, size_t& num_admitted);
    void BuildWorkingPages();
    Page* FindImportPage(bool (Page::*is_of_kind)() const, const std::optional<std::string>& desired_page_name,
                         const std::optional<Bytes>& desired_page_key) const;
    void RefreshTabText(int index);
    void PlaceTabs();  // as the options say
    void NoteUserAction();

    const NotebookContext& shared_;
    GUIContext& context_;
    const Bytes page_key_;
    std::string name_;
    std::optional<int> next_new_page_index_;

    WindowTasks tasks_{this};
};

}  // namespace tarvel::client

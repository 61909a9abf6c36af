#include "client/gui/pages/notebook/PagesNotebook.h"

#include <algorithm>

#include <fmt/format.h>
#include <gtk/gtk.h>
#include <wx/toplevel.h>

#include "client/controller/sessions/CreateManagementController.h"
#include "client/core/Topics.h"
#include "client/core/jobs/PageKeys.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/notebook/ClosedPages.h"
#include "client/gui/pages/notebook/DialogPageChooser.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/notebook/TabMenu.h"
#include "client/gui/pages/notebook/TabMouse.h"
#include "client/gui/pages/notebook/TabRules.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/TagListTopics.h"
#include "client/gui/widgets/toolkit/SharedStyles.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/MenuKey.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

namespace {

PagesNotebook* AsNotebook(NotebookTab* tab) {
    return dynamic_cast<PagesNotebook*>(tab);
}

template <int ANGLE>
void TurnLabel(GtkWidget* widget, gpointer) {
    if (GTK_IS_LABEL(widget)) gtk_label_set_angle(GTK_LABEL(widget), ANGLE);
}

wxTopLevelWindow& GetFrameOf(wxWindow* window) {
    return *static_cast<wxTopLevelWindow*>(wxGetTopLevelParent(window));
}

}  // namespace

PagesNotebook::PagesNotebook(wxWindow* parent, const NotebookContext& shared, std::string name)
    : wxNotebook(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                 shared.context.options().GetBoolean("notebook_tabs_on_left") ? wxNB_LEFT : wxNB_TOP),
      shared_(shared),
      context_(shared.context),
      page_key_(context_.page_keys().AcquirePageKey()),
      name_(std::move(name)) {
    LowerTabs(this);
    Bind(wxEVT_NOTEBOOK_PAGE_CHANGED, [this](wxBookCtrlEvent& event) {
        if (event.GetEventObject() == this) UpdateView();
    });
    BindTabMouse(*this);
    OpenMenuByKey(this, [this] { ShowTabMenu(*this, GetTab(GetSelection())); });
    tasks_.Subscribe(topic::refresh_page_name, [this](const Bytes& page_key) {
        RefreshPageName(page_key.empty() ? std::nullopt : std::optional(page_key));
    });
    tasks_.Subscribe(topic::notify_new_options, [this] {
        RefreshPageName();
        PlaceTabs();
    });
}

PagesNotebook::~PagesNotebook() {
    context_.page_keys().ReleasePageKey(page_key_);
    const wxEventBlocker no_events(this, wxEVT_NOTEBOOK_PAGE_CHANGED);
    DeleteAllPages();
}

// ---- new pages

// Applies the page limits to this many new pages, and returns how many of them may open.
size_t PagesNotebook::AdmitPages(size_t count) {
    if (count == 0) return 0;
    const size_t warning_level = std::max<int64_t>(context_.options().GetInteger("total_pages_warning"), 0);
    const size_t before_first = GetTopNotebook().GetNumPages();
    const size_t before_last = before_first + count - 1;
    if (before_last + shared_.closed_pages.GetEntries().size() >= warning_level) {
        shared_.closed_pages.DeleteAllClosedPages();
    }
    if (TG::no_page_limit_mode) return count;

    if (before_last >= MAX_TOTAL_PAGES) {
        const auto alive = tasks_.token();
        const bool lifted = Confirm(this,
                                    fmt::format("The client should not have more than {} pages open, as it leads to "
                                                "program instability! Are you sure you want to open more pages?",
                                                MAX_TOTAL_PAGES),
                                    {.title = "Too many pages!", .yes_label = "yes, and do not tell me again"});
        if (alive.expired()) throw CancelledException();
        if (!lifted) return MAX_TOTAL_PAGES - std::min(before_first, MAX_TOTAL_PAGES);
        TG::no_page_limit_mode = true;
        context_.publisher().pub(topic::notify_new_options);
    } else if (before_first <= warning_level && warning_level <= before_last) {
        ShowText(
            fmt::format("You have {} pages open! You can only open a few more before program stability is "
                        "affected! Please close some now!",
                        warning_level));
    }
    return count;
}

Page* PagesNotebook::MakePage(ManagementControllerPtr management_controller, std::vector<Hash> initial_hashes,
                              bool build) {
    auto page = std::make_unique<Page>(this, context_, std::move(management_controller), std::move(initial_hashes));
    if (build && page->WaitsToWork()) page->Build();
    return page.release();
}

Page* PagesNotebook::NewPage(ManagementControllerPtr management_controller, std::vector<Hash> initial_hashes,
                             const NewPageOptions& options) {
    if (GetFrameOf(this).IsIconized()) return nullptr;
    if (options.on_deepest_notebook && &GetDeepestNotebook() != this) {
        return GetDeepestNotebook().NewPage(std::move(management_controller), std::move(initial_hashes), options);
    }
    if (AdmitPages(1) == 0) return nullptr;
    NoteUserAction();
    Page* page = MakePage(std::move(management_controller), std::move(initial_hashes), true);
    InsertTab(page, TakeInsertionIndex(options.forced_insertion_index), options.select_page);
    UpdateView();
    if (options.select_page) PassFocusToPage();
    return page;
}

Page* PagesNotebook::NewPageQuery(const PageQuery& query, const NewPageOptions& options) {
    auto search =
        MakeSearchForNewPage(context_.options(), context_.services(), query.file_service_key, query.initial_predicates);
    Page* page = NewPage(CreateManagementControllerQuery(context_.options(), query.page_name.value_or("files"),
                                                         query.file_service_key, search, query.initial_hashes.empty()),
                         query.initial_hashes, options);
    if (page && query.do_sort) page->SortWhenLoaded();
    return page;
}

Page* PagesNotebook::NewPageImportURLs(std::optional<std::string> page_name, const NewPageOptions& options) {
    return NewPage(CreateManagementControllerImportURLs(context_.options(), std::move(page_name)), {}, options);
}

Page* PagesNotebook::NewPageImportMultipleWatcher(std::optional<std::string> page_name,
                                                  const std::optional<std::string>& url,
                                                  const NewPageOptions& options) {
    return NewPage(CreateManagementControllerImportMultipleWatcher(context_.options(), std::move(page_name), url), {},
                   options);
}

Page* PagesNotebook::NewPageImportGallery(const NewPageOptions& options) {
    return NewPage(CreateManagementControllerImportGallery(context_.options()), {}, options);
}

Page* PagesNotebook::NewPageImportSimpleDownloader(const NewPageOptions& options) {
    return NewPage(CreateManagementControllerImportSimpleDownloader(context_.options()), {}, options);
}

Page* PagesNotebook::NewPageDuplicateFilter(const NewPageOptions& options) {
    return NewPage(CreateManagementControllerDuplicateFilter(context_.options()), {}, options);
}

Page* PagesNotebook::NewPagePetitions(const ServiceKey& service_key, const NewPageOptions& options) {
    return NewPage(CreateManagementControllerPetitions(context_.options(), context_.services(), service_key), {},
                   options);
}

PagesNotebook* PagesNotebook::NewPagesNotebook(std::string name, bool give_it_a_blank_page,
                                               const NewPageOptions& options) {
    if (options.on_deepest_notebook && &GetDeepestNotebook() != this) {
        return GetDeepestNotebook().NewPagesNotebook(std::move(name), give_it_a_blank_page, options);
    }
    NoteUserAction();
    auto* notebook = new PagesNotebook(this, shared_, std::move(name));
    InsertTab(notebook, TakeInsertionIndex(options.forced_insertion_index), options.select_page);
    UpdateView();
    if (give_it_a_blank_page) notebook->NewPageQuery({LOCAL_FILE_SERVICE_KEY});
    return notebook;
}

void PagesNotebook::ChooseNewPage(std::optional<int> insertion_index) {
    next_new_page_index_ = insertion_index;
    const auto alive = tasks_.token();
    std::optional<PageTuple> choice;
    {
        DialogPageChooser dialog(this, context_);
        if (dialog.ShowModal() == wxID_OK) choice = dialog.GetValue();
    }
    if (!choice || alive.expired()) return;
    if (choice->IsPageOfPages()) {
        NewPagesNotebook();
    } else {
        NewPage(choice->management_controller);
    }
}

Page* PagesNotebook::FindImportPage(bool (Page::*is_of_kind)() const,
                                    const std::optional<std::string>& desired_page_name,
                                    const std::optional<Bytes>& desired_page_key) const {
    std::vector<Page*> candidates = GetMediaPages();
    std::erase_if(candidates, [&](Page* page) { return !(page->*is_of_kind)(); });
    for (Page* page : candidates) {
        if (page->GetPageKey() == desired_page_key) return page;
    }
    if (desired_page_name)
        std::erase_if(candidates, [&](Page* page) { return page->GetPageName() != desired_page_name; });
    if (candidates.empty()) return nullptr;
    Page* current = GetCurrentMediaPage();
    return std::ranges::count(candidates, current) ? current : candidates.front();
}

Page* PagesNotebook::GetOrMakeURLImportPage(const std::optional<std::string>& desired_page_name,
                                            const std::optional<Bytes>& desired_page_key, bool select_page) {
    if (Page* page = FindImportPage(&Page::IsURLImportPage, desired_page_name, desired_page_key)) return page;
    return NewPageImportURLs(desired_page_name, {.on_deepest_notebook = true, .select_page = select_page});
}

Page* PagesNotebook::GetOrMakeMultipleWatcherPage(const std::optional<std::string>& desired_page_name,
                                                  const std::optional<Bytes>& desired_page_key, bool select_page) {
    if (Page* page = FindImportPage(&Page::IsMultipleWatcherPage, desired_page_name, desired_page_key)) return page;
    return NewPageImportMultipleWatcher(desired_page_name, {},
                                        {.on_deepest_notebook = true, .select_page = select_page});
}

Page* PagesNotebook::PresentImportedFilesToPage(const std::vector<Hash>& hashes, const std::string& page_name) {
    for (Page* page : GetMediaPages()) {
        if (page->GetPageName() != page_name) continue;
        page->AddFiles(hashes);
        return page;
    }
    return NewPageQuery({.file_service_key = LOCAL_FILE_SERVICE_KEY, .initial_hashes = hashes, .page_name = page_name},
                        {.on_deepest_notebook = true, .select_page = false});
}

// Unlike NewPage this works while the main window is minimised: the pages would be lost otherwise.
void PagesNotebook::AppendSessionPageTuples(PageTuples page_tuples) {
    size_t num_admitted = AdmitPages(CountPages(page_tuples));
    NoteUserAction();
    AppendTuples(page_tuples, num_admitted);
    UpdateView();
    GetTopNotebook().BuildWorkingPages();
}

// For the top notebook. One page at a time, because each takes some 50 ms, in which the client answers nobody.
void PagesNotebook::BuildWorkingPages() {
    const std::vector<Page*> pages = GetMediaPages();
    const auto next = std::ranges::find_if(pages, &Page::WaitsToWork);
    if (next == pages.end()) return;
    try {
        (*next)->Build();
    } catch (...) {
        ShowException();
        GetNotebookOf(*next)->ClosePage(*next, Close::FOR_GOOD);
    }
    tasks_.CallLater(0.01, "build pages that work", [this] { BuildWorkingPages(); });
}

void PagesNotebook::AppendTuples(PageTuples& page_tuples, size_t& num_admitted) {
    int index = GetDefaultInsertionIndex();
    bool has_made_a_page = false;
    for (PageTuple& tuple : page_tuples) {
        ReportErrors([&] {
            if (tuple.IsPageOfPages()) {
                auto* notebook = new PagesNotebook(this, shared_, tuple.name);
                InsertTab(notebook, index++, false);
                notebook->AppendTuples(tuple.pages, num_admitted);
            } else if (num_admitted > 0) {
                Page* page = MakePage(tuple.management_controller, std::move(tuple.hashes), !has_made_a_page);
                InsertTab(page, index++, !std::exchange(has_made_a_page, true));
                --num_admitted;
            }
        });
    }
}

int PagesNotebook::GetDefaultInsertionIndex() const {
    return client::GetDefaultInsertionIndex(context_.options(), GetIndex(GetSelectedTab()), GetNumTabs());
}

int PagesNotebook::TakeInsertionIndex(std::optional<int> forced_index) {
    if (forced_index) return *forced_index;
    return std::exchange(next_new_page_index_, std::nullopt).value_or(GetDefaultInsertionIndex());
}

// ---- the tabs
//
// The toolkit selects other tabs in passing while some are inserted or removed. To show them would build their windows,
// so these two ignore its events, and their callers call UpdateView when all tabs are in place.

void PagesNotebook::InsertTab(NotebookTab* tab, int index, bool select) {
    const wxEventBlocker no_events(this, wxEVT_NOTEBOOK_PAGE_CHANGED);
    wxWindow* window = tab->GetWindow();
    if (window->GetParent() != this) {
        window->Reparent(this);
        window->Show();
        window->OnInternalIdle();  // a reparented window cannot be selected before it has had this
    }
    window->Show();
    index = std::clamp(index, 0, GetNumTabs());
    InsertPage(index, window, " ", select);
    RefreshTabText(index);
    context_.publisher().pub(topic::refresh_page_name, page_key_);
    context_.publisher().pub(topic::notify_new_pages);
}

void PagesNotebook::RemoveTab(NotebookTab* tab) {
    const wxEventBlocker no_events(this, wxEVT_NOTEBOOK_PAGE_CHANGED);
    tab->PageHidden();
    RemovePage(*GetIndex(tab));
    tab->GetWindow()->Hide();
    context_.publisher().pub(topic::refresh_page_name, page_key_);
    context_.publisher().pub(topic::notify_new_pages);
}

void PagesNotebook::UpdateView() {
    PagesNotebook& top = GetTopNotebook();
    if (!top.IsShown()) return;  // it was closed
    ReportErrors([&] { top.PageShown(); });
    context_.publisher().pub(topic::set_status_bar_dirty);
    context_.publisher().pub(topic::notify_page_change);
}

void PagesNotebook::PageShown() {
    NotebookTab* selected = GetSelectedTab();
    for (NotebookTab* tab : GetPages()) {
        if (tab != selected) tab->PageHidden();
    }
    if (selected) selected->PageShown();
}

void PagesNotebook::PageHidden() {
    for (NotebookTab* tab : GetPages()) tab->PageHidden();
}

// A notebook gets the focus when no page is in view, and would keep it. A page that has just come into view can take it
// only after the layout. GTK is asked because FindFocus() returns null while the menu bar closes, when no control has
// the focus and the notebook would get it back.
void PagesNotebook::PassFocusToPage() {
    tasks_.Post([this] {
        Page* page = GetTopNotebook().GetCurrentMediaPage();
        if (!page) return;
        const GtkWidget* focus = gtk_window_get_focus(GTK_WINDOW(GetFrameOf(this).GetHandle()));
        bool is_free = !focus;
        for (auto* notebook = GetNotebookOf(page); notebook && !is_free; notebook = GetNotebookOf(notebook)) {
            is_free = notebook->GetHandle() == focus;
        }
        if (is_free) page->SetFocus();
    });
}

void PagesNotebook::NoteUserAction() {
    context_.ResetIdleTimer();
    context_.ResetPageChangeTimer();
}

void PagesNotebook::RefreshPageName(const std::optional<Bytes>& page_key) {
    for (int index = 0; index < GetNumTabs(); ++index) {
        NotebookTab* tab = GetTab(index);
        if (!page_key || tab->GetPageKey() == page_key || (AsNotebook(tab) && AsNotebook(tab)->HasPageKey(*page_key))) {
            RefreshTabText(index);
        }
    }
}

void PagesNotebook::PlaceTabs() {
    const bool on_left = context_.options().GetBoolean("notebook_tabs_on_left");
    if (on_left == HasFlag(wxNB_LEFT)) return;
    SetWindowStyleFlag((GetWindowStyleFlag() & ~wxBK_ALIGN_MASK) | (on_left ? wxNB_LEFT : wxNB_TOP));
    // wxNotebook looks at its style only when it and its tabs are made.
    auto* notebook = GTK_NOTEBOOK(GetHandle());
    gtk_notebook_set_tab_pos(notebook, on_left ? GTK_POS_LEFT : GTK_POS_TOP);
    for (int index = 0; index < GetNumTabs(); ++index) {
        GtkWidget* tab = gtk_notebook_get_tab_label(notebook, gtk_notebook_get_nth_page(notebook, index));
        gtk_container_foreach(GTK_CONTAINER(tab), on_left ? TurnLabel<90> : TurnLabel<0>, nullptr);
    }
}

void PagesNotebook::RefreshTabText(int index) {
    const NotebookTab* tab = GetTab(index);
    // Unlike InsertPage, SetPageText shows "&" as it is.
    const wxString text =
        ToWx(GetTabText(tab->GetPageName(), tab->GetNumFileSummary(), tab->IsImporter(), context_.options()));
    if (text != GetPageText(index)) SetPageText(index, text);
}

// ---- closing

bool PagesNotebook::ClosePage(NotebookTab* tab, Close how) {
    return ClosePages({tab}, how);
}

bool PagesNotebook::ClosePages(const std::vector<NotebookTab*>& tabs, Close how) {
    const auto alive = tasks_.token();
    const bool all_closed =
        std::all_of(tabs.rbegin(), tabs.rend(), [&](NotebookTab* tab) { return CloseTab(tab, how); });
    if (!alive.expired()) {
        UpdateView();
        PassFocusToPage();
    }
    return all_closed;
}

bool PagesNotebook::CloseTab(NotebookTab* tab, Close how) {
    NoteUserAction();
    if (!GetIndex(tab)) return false;
    if (how == Close::POLITELY) {
        const auto alive = tasks_.token();
        try {
            tab->TestAbleToClose();
        } catch (const VetoException&) {
            return false;
        }
        if (alive.expired() || !GetIndex(tab)) return false;
    }
    const int index = *GetIndex(tab);
    tab->CleanBeforeClose();
    RemoveTab(tab);
    if (how == Close::FOR_GOOD) {
        shared_.closed_pages.NotifyDeletedPage(tab);
    } else {
        shared_.closed_pages.NotifyClosedPage(tab, page_key_, index);
    }
    return true;
}

void PagesNotebook::CloseCurrentPage(bool polite) {
    NotebookTab* tab = GetSelectedTab();
    if (PagesNotebook* notebook = AsNotebook(tab); notebook && notebook->GetNumPages() > 0) {
        notebook->CloseCurrentPage(polite);
    } else if (tab) {
        ClosePage(tab, polite ? Close::POLITELY : Close::WITHOUT_ASKING);
    }
}

void PagesNotebook::UnclosePage(const std::optional<Bytes>& page_key) {
    const auto closed = shared_.closed_pages.Take(page_key);
    if (!closed) return;
    if (PagesNotebook* notebook = AsNotebook(GetPageFromPageKey(closed->notebook_key))) {
        notebook->InsertTab(closed->tab, closed->index, true);
    } else {
        InsertTab(closed->tab, GetNumTabs(), true);
    }
    ShowPage(closed->tab);
    BuildWorkingPages();
}

std::optional<std::string> PagesNotebook::GetTestAbleToCloseStatement() const {
    std::vector<std::string> reasons;
    for (Page* page : GetMediaPages()) {
        try {
            page->CheckAbleToClose();
        } catch (const VetoException& objection) {
            reasons.emplace_back(objection.what());
        }
    }
    return GetCloseStatement(reasons);
}

void PagesNotebook::TestAbleToClose() {
    const auto statement = GetTestAbleToCloseStatement();
    if (statement && !Confirm(this, "Are you sure you want to close this page of pages?\n\n" + *statement))
        throw VetoException();
}

void PagesNotebook::CleanBeforeClose() {
    for (NotebookTab* tab : GetPages()) tab->CleanBeforeClose();
}

void PagesNotebook::CleanBeforeDestroy() {
    tasks_.CancelAll();
    for (NotebookTab* tab : GetPages()) LogErrors([&] { tab->CleanBeforeDestroy(); });
    context_.page_keys().ReleasePageKey(page_key_);
}

// ---- arranging

void PagesNotebook::MovePageHere(NotebookTab* tab, int index, bool follow) {
    PagesNotebook* source = GetNotebookOf(tab);
    if (!source || IsWXAncestor(this, tab->GetWindow())) return;
    source->RemoveTab(tab);
    InsertTab(tab, index, follow);
    follow ? GetTopNotebook().ShowPage(tab) : UpdateView();
}

void PagesNotebook::SortPagesByFileCount(bool most_first) {
    const std::vector<NotebookTab*> tabs = GetPages();
    std::vector<FileSummary> summaries;
    for (NotebookTab* tab : tabs) summaries.push_back(tab->GetNumFileSummary());
    NotebookTab* selected = GetSelectedTab();
    for (int index : SortByFileCount(summaries, most_first)) {
        RemoveTab(tabs[index]);
        InsertTab(tabs[index], GetNumTabs(), false);
    }
    if (selected) ShowPage(selected);
}

void PagesNotebook::ShowPage(NotebookTab* tab) {
    while (tab != this) {
        PagesNotebook* notebook = GetNotebookOf(tab);
        if (!notebook) break;
        notebook->ChangeSelection(*notebook->GetIndex(tab));
        tab = notebook;
    }
    UpdateView();
    PassFocusToPage();
}

void PagesNotebook::RefreshAllPages() {
    for (Page* page : GetMediaPages()) page->RefreshQuery();
}

// ---- looking up

NotebookTab* PagesNotebook::GetTab(int index) const {
    return index >= 0 && index < GetNumTabs() ? dynamic_cast<NotebookTab*>(GetPage(index)) : nullptr;
}

// The tab may have been destroyed, so it is only compared.
std::optional<int> PagesNotebook::GetIndex(const NotebookTab* tab) const {
    for (int index = 0; tab && index < GetNumTabs(); ++index) {
        if (GetTab(index) == tab) return index;
    }
    return std::nullopt;
}

std::vector<NotebookTab*> PagesNotebook::GetPages() const {
    std::vector<NotebookTab*> tabs;
    for (int index = 0; index < GetNumTabs(); ++index) tabs.push_back(GetTab(index));
    return tabs;
}

std::vector<Page*> PagesNotebook::GetMediaPages() const {
    std::vector<Page*> pages;
    for (NotebookTab* tab : GetPages()) {
        if (PagesNotebook* notebook = AsNotebook(tab)) {
            std::ranges::copy(notebook->GetMediaPages(), std::back_inserter(pages));
        } else {
            pages.push_back(static_cast<Page*>(tab));
        }
    }
    return pages;
}

Page* PagesNotebook::GetCurrentMediaPage() const {
    NotebookTab* tab = GetSelectedTab();
    return AsNotebook(tab) ? AsNotebook(tab)->GetCurrentMediaPage() : static_cast<Page*>(tab);
}

PagesNotebook& PagesNotebook::GetDeepestNotebook() {
    PagesNotebook* selected = AsNotebook(GetSelectedTab());
    return selected ? selected->GetDeepestNotebook() : *this;
}

PagesNotebook& PagesNotebook::GetTopNotebook() {
    PagesNotebook* parent = GetNotebookOf(this);
    return parent ? parent->GetTopNotebook() : *this;
}

PagesNotebook* PagesNotebook::GetNotebookOf(NotebookTab* tab) {
    auto* parent = dynamic_cast<PagesNotebook*>(tab->GetWindow()->GetParent());
    return parent && parent->GetIndex(tab) ? parent : nullptr;
}

NotebookTab* PagesNotebook::GetPageFromPageKey(const Bytes& page_key) {
    if (page_key == page_key_) return this;
    for (NotebookTab* tab : GetPages()) {
        if (tab->GetPageKey() == page_key) return tab;
        if (!AsNotebook(tab)) continue;
        if (NotebookTab* found = AsNotebook(tab)->GetPageFromPageKey(page_key)) return found;
    }
    return nullptr;
}

bool PagesNotebook::HasPageKey(const Bytes& page_key) const {
    return std::ranges::any_of(GetPages(), [&](NotebookTab* tab) {
        return tab->GetPageKey() == page_key || (AsNotebook(tab) && AsNotebook(tab)->HasPageKey(page_key));
    });
}

bool PagesNotebook::HasMediaPageName(const std::string& page_name) const {
    return std::ranges::any_of(GetMediaPages(), [&](Page* page) { return page->GetPageName() == page_name; });
}

bool PagesNotebook::HasURLImportPage() const {
    return std::ranges::any_of(GetMediaPages(), &Page::IsURLImportPage);
}

bool PagesNotebook::HasMultipleWatcherPage() const {
    return std::ranges::any_of(GetMediaPages(), &Page::IsMultipleWatcherPage);
}

// ---- as a tab of another notebook

std::vector<Bytes> PagesNotebook::GetPageKeys() const {
    std::vector<Bytes> keys{page_key_};
    for (NotebookTab* tab : GetPages()) std::ranges::copy(tab->GetPageKeys(), std::back_inserter(keys));
    return keys;
}

FileSummary PagesNotebook::GetNumFileSummary() const {
    FileSummary total;
    for (NotebookTab* tab : GetPages()) {
        const FileSummary summary = tab->GetNumFileSummary();
        total = {total.num_files + summary.num_files, total.value + summary.value, total.range + summary.range};
    }
    return total;
}

std::string PagesNotebook::GetPrettyStatus() const {
    return GetNotebookStatus(GetNumTabs(), GetNumFileSummary());
}

PageTuple PagesNotebook::GetPageTuple() const {
    PageTuple tuple{.name = name_};
    for (NotebookTab* tab : GetPages()) tuple.pages.push_back(tab->GetPageTuple());
    return tuple;
}

JsonMap PagesNotebook::GetSessionAPIInfoDict(bool is_selected) const {
    JsonList pages;
    for (NotebookTab* tab : GetPages())
        pages.push_back(tab->GetSessionAPIInfoDict(is_selected && tab == GetSelectedTab()));
    return {{"name", name_},
            {"page_key", page_key_.ToHex()},
            {"page_type", ToJson(MANAGEMENT_TYPE_PAGE_OF_PAGES)},
            {"selected", is_selected},
            {"pages", JsonValue(std::move(pages))}};
}

}  // namespace tarvel::client

#include "client/gui/widgets/tags/AutoCompleteDropdown.h"

#include <gtk/gtk.h>

#include "client/core/jobs/JobKey.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/FloatingDropdown.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/toolkit/CurrentEvent.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/ComposeText.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

wxDEFINE_EVENT(EVT_SELECT_UP, wxCommandEvent);
wxDEFINE_EVENT(EVT_SELECT_DOWN, wxCommandEvent);
wxDEFINE_EVENT(EVT_SHOW_PREVIOUS, wxCommandEvent);
wxDEFINE_EVENT(EVT_SHOW_NEXT, wxCommandEvent);

namespace {

constexpr int STUB_DELAY_MS = 200;  // quicker answers must not flicker
constexpr int FLOATING_LIST_HEIGHT = 19;
constexpr int EMBEDDED_LIST_HEIGHT = 8;
constexpr int LINES_PER_WHEEL_NOTCH = 3;

// Offers the current key to the input method of the box, which may also only complete its text.
bool InputMethodTakes(wxTextCtrl* box) {
    const GdkEventPtr event = GetCurrentEvent(GDK_KEY_PRESS);
    return !event || gtk_entry_im_context_filter_keypress(GTK_ENTRY(box->GetHandle()), &event->key);
}

// GTK moves the focus with the arrow keys that a text box does not use.
void KeepArrowKeys(wxTextCtrl* text) {
    text->Bind(wxEVT_KEY_DOWN, [](wxKeyEvent& event) {
        const int key = event.GetKeyCode();
        event.Skip(key != WXK_UP && key != WXK_NUMPAD_UP && key != WXK_DOWN && key != WXK_NUMPAD_DOWN);
    });
    g_signal_connect(text->GetHandle(), "keynav-failed", G_CALLBACK(+[] { return gboolean(true); }), nullptr);
}

bool ShouldFloat(wxWindow* parent, GUIContext& context) {
    return PLATFORM_WINDOWS && !GetTLP(parent)->GetParent() &&
           !context.legacy_options().Load()->always_embed_autocompletes;
}

}  // namespace

AutoCompleteDropdown::AutoCompleteDropdown(wxWindow* parent, GUIContext& context)
    : wxPanel(parent), context_(context), text_ctrl_(new TextCtrl(this, "", wxTE_PROCESS_ENTER)) {
    text_sizer_ = Row({{text_ctrl_, wxSizerFlags(1).CenterVertical().Border(wxALL, 2)}});
    wxBoxSizer* column = Column({text_sizer_});
    if (ShouldFloat(parent, context)) {
        floating_dropdown_ = std::make_unique<FloatingDropdown>(this, text_ctrl_);
        dropdown_window_ = floating_dropdown_->GetWindow();
        list_height_num_chars_ = FLOATING_LIST_HEIGHT;
    } else {
        dropdown_window_ = new wxPanel(this);
        column->Add(dropdown_window_, FLAGS_EXPAND_SIZER_BOTH_WAYS);
        list_height_num_chars_ = EMBEDDED_LIST_HEIGHT;
    }
    SetSizer(column);
    dropdown_sizer_ = Column();
    dropdown_window_->SetSizer(dropdown_sizer_);
    dropdown_notebook_ = new BetterNotebook(dropdown_window_);
    // An enclosing notebook must not take this one's page changes for its own.
    dropdown_notebook_->Bind(wxEVT_NOTEBOOK_PAGE_CHANGED, [](wxBookCtrlEvent& event) {
        event.StopPropagation();
        event.Skip();
    });
    UpdateBackgroundColour();

    text_ctrl_->Bind(wxEVT_TEXT, [this](wxCommandEvent&) { EventText(); });
    const auto take_lines = [](GtkEditable* box, const char* text, int length, int*, gpointer self) {
        if (!static_cast<AutoCompleteDropdown*>(self)->TakeLines({text, static_cast<size_t>(length)})) return;
        g_signal_stop_emission_by_name(box, "insert-text");
    };
    g_signal_connect(text_ctrl_->GetHandle(), "insert-text", G_CALLBACK(+take_lines), this);
    text_ctrl_->Bind(wxEVT_CHAR_HOOK, &AutoCompleteDropdown::EventCharHook, this);
    KeepArrowKeys(text_ctrl_);
    MarkAsEntryBox(text_ctrl_);
    const auto note_composition = [](GtkEntry*, const char* text, gpointer is_composing) {
        *static_cast<bool*>(is_composing) = *text != '\0';
    };
    g_signal_connect(text_ctrl_->GetHandle(), "preedit-changed", G_CALLBACK(+note_composition), &is_composing_);
    text_ctrl_->Bind(wxEVT_MOUSEWHEEL, &AutoCompleteDropdown::EventMouseWheel, this);
    refresh_timer_.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { ScheduleListRefresh(); });
    stub_timer_.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { SetStubPredicates(); });
    tasks_.Subscribe(topic::notify_new_colourset, [this] { UpdateBackgroundColour(); });
}

AutoCompleteDropdown::~AutoCompleteDropdown() {
    for (gpointer data : {gpointer(&is_composing_), gpointer(this)}) {
        g_signal_handlers_disconnect_by_data(text_ctrl_->GetHandle(), data);
    }
    CancelCurrentResultsFetchJob();
}

void AutoCompleteDropdown::Init(ListBoxTagsAC* search_results_list, ListBoxTagsAC* favourites_list) {
    search_results_list_ = search_results_list;
    dropdown_notebook_->AddPage(search_results_list, "results", true);
    dropdown_notebook_->AddPage(favourites_list, "favourites");
    dropdown_notebook_->MoveAfterInTabOrder(dropdown_window_->GetChildren().back());
    AddToSizer(dropdown_sizer_, Grow(dropdown_notebook_));
    ScheduleListRefresh();
}

void AutoCompleteDropdown::BroadcastChoices(Predicates predicates, bool shift_down) {
    // After a double click in a list, the user goes on typing.
    if (IsWXAncestor(FindFocus(), dropdown_window_)) text_ctrl_->SetFocus();
    DoBroadcastChoices(std::move(predicates), shift_down);
}

void AutoCompleteDropdown::CancelCurrentResultsFetchJob() {
    stub_timer_.Stop();
    if (const JobKeyPtr job_key = std::exchange(current_fetch_job_key_, nullptr)) job_key->Cancel();
}

void AutoCompleteDropdown::DoDropdownHideShow() {
    if (floating_dropdown_) floating_dropdown_->DropdownHideShow();
}

void AutoCompleteDropdown::SetFocus() {
    if (PLATFORM_OSX) {
        tasks_.Post([this] { text_ctrl_->SetFocus(); });
    } else {
        text_ctrl_->SetFocus();
    }
}

void AutoCompleteDropdown::AllowFewerRows(int height_num_chars) {
    for (size_t i = 0; i < dropdown_notebook_->GetPageCount(); ++i) {
        auto* list = static_cast<ListBoxTagsAC*>(dropdown_notebook_->GetPage(i));
        list->AllowFewerRows(height_num_chars);
        list->SetSize(list->GetMinSize());  // GTK takes the first size for the least one in a notebook
    }
}

bool AutoCompleteDropdown::HandleEscape() {
    if (floating_dropdown_) GetTLP(this)->SetFocus();
    return floating_dropdown_ != nullptr;
}

std::string AutoCompleteDropdown::GetText() const {
    return FromWx(text_ctrl_->GetValue());
}

bool AutoCompleteDropdown::IsResultsPageShowing() const {
    return &GetCurrentList() == search_results_list_;
}

void AutoCompleteDropdown::ClearInput() {
    CancelCurrentResultsFetchJob();
    text_ctrl_->ChangeValue("");
    SetResultsToList({}, "");
    ScheduleListRefresh();
}

void AutoCompleteDropdown::SetListDirty() {
    CancelCurrentResultsFetchJob();  // its answer would bring the old cache back
    cache_ = {};
    ScheduleListRefresh();
}

void AutoCompleteDropdown::ScheduleListRefresh(double delay) {
    if (delay > 0) {
        refresh_timer_.StartOnce(static_cast<int>(delay * 1000));
        return;
    }
    refresh_timer_.Stop();
    if (!std::exchange(refresh_is_due_, true)) tasks_.Post([this] { UpdateSearchResultsList(); });
}

void AutoCompleteDropdown::AddButtonPair(wxWindow* left, wxWindow* right) {
    auto* row = new wxGridSizer(2);
    for (wxWindow* button : {left, right}) row->Add(button, FLAGS_EXPAND_PERPENDICULAR);
    AddToSizer(dropdown_sizer_, row);
}

void AutoCompleteDropdown::LayOutDropdown() {
    dropdown_window_->Layout();
    if (floating_dropdown_) floating_dropdown_->ContentsChanged();
}

ListBoxTagsAC& AutoCompleteDropdown::GetCurrentList() const {
    auto* list = static_cast<ListBoxTagsAC*>(dropdown_notebook_->GetCurrentPage());
    return list ? *list : *search_results_list_;
}

void AutoCompleteDropdown::UpdateSearchResultsList() {
    refresh_is_due_ = false;
    CancelCurrentResultsFetchJob();
    const auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    Fetch fetch = MakeResultsFetch(job_key);

    current_fetch_job_key_ = job_key;
    current_fetch_raw_entry_ = GetText();
    stubs_ = std::move(fetch.stubs);
    stubs_.emplace_back(Predicate(PREDICATE_TYPE_LABEL, std::string("loading results…")));
    // System predicates with old counts stay until there are new ones.
    const bool has_old_counts = cache_.system_predicates && !showing_stubs_ && current_fetch_raw_entry_.empty() &&
                                current_list_raw_entry_.empty();
    if (!has_old_counts) stub_timer_.StartOnce(STUB_DELAY_MS);

    tasks_.Run("autocomplete fetch", std::move(fetch.work),
               [this, job_key](AutocompleteAnswer answer) { SetFetchedResults(job_key, std::move(answer)); },
               {.on_error = [this, job_key](const std::exception_ptr& error) {
                   if (job_key == current_fetch_job_key_) {
                       CancelCurrentResultsFetchJob();
                       SetResultsToList({}, "");
                   }
                   ShowException(error);
               }});
}

void AutoCompleteDropdown::SetStubPredicates() {
    if (!current_fetch_job_key_) return;
    SetResultsToList(stubs_, current_fetch_raw_entry_);
    showing_stubs_ = true;
}

void AutoCompleteDropdown::SetFetchedResults(const JobKeyPtr& job_key, AutocompleteAnswer answer) {
    if (job_key != current_fetch_job_key_ || job_key->IsCancelled()) return;
    CancelCurrentResultsFetchJob();
    cache_ = std::move(answer.cache);
    SetResultsToList(std::move(answer.matches), current_fetch_raw_entry_);
    ResultsWereFetched();
}

void AutoCompleteDropdown::SetResultsToList(Terms results, const std::string& raw_entry) {
    search_results_list_->SetTerms(std::move(results));
    current_list_raw_entry_ = raw_entry;
    showing_stubs_ = false;
}

void AutoCompleteDropdown::MoveNotebookPageFocus(int direction) {
    const auto count = static_cast<int>(dropdown_notebook_->GetPageCount());
    dropdown_notebook_->ChangeSelection((dropdown_notebook_->GetSelection() + direction + count) % count);
    text_ctrl_->SetFocus();
}

void AutoCompleteDropdown::QueueCommand(wxEventType type) {
    auto* event = new wxCommandEvent(type, GetId());
    event->SetEventObject(this);
    wxQueueEvent(GetEventHandler(), event);
}

void AutoCompleteDropdown::UpdateBackgroundColour() {
    const Colour colour = context_.options().GetColour(COLOUR_AUTOCOMPLETE_BACKGROUND);
    SetBackgroundAndTextColour(text_ctrl_, intercept_key_events_ ? colour : GetLighterDarkerColour(colour));
    text_ctrl_->Refresh();
}

bool AutoCompleteDropdown::HandleKeyInEmptyBox(int key_code) {
    auto queue_if_list_is_empty = [this](wxEventType type) {
        if (GetCurrentList().HasValues()) return false;
        QueueCommand(type);
        return true;
    };
    switch (key_code) {
        case WXK_UP:
        case WXK_NUMPAD_UP:
            return queue_if_list_is_empty(EVT_SELECT_UP);
        case WXK_DOWN:
        case WXK_NUMPAD_DOWN:
            return queue_if_list_is_empty(EVT_SELECT_DOWN);
        case WXK_PAGEUP:
        case WXK_NUMPAD_PAGEUP:
            return queue_if_list_is_empty(EVT_SHOW_PREVIOUS);
        case WXK_PAGEDOWN:
        case WXK_NUMPAD_PAGEDOWN:
            return queue_if_list_is_empty(EVT_SHOW_NEXT);
        case WXK_LEFT:
        case WXK_NUMPAD_LEFT:
            MoveNotebookPageFocus(-1);
            return true;
        case WXK_RIGHT:
        case WXK_NUMPAD_RIGHT:
            MoveNotebookPageFocus(1);
            return true;
        case WXK_ESCAPE:
            return HandleEscape();
        default:
            return false;
    }
}

void AutoCompleteDropdown::EventCharHook(wxKeyEvent& event) {
    context_.ResetIdleTimer();
    if (is_composing_ && InputMethodTakes(text_ctrl_)) return;
    const int key_code = event.GetKeyCode();
    if ((key_code == WXK_INSERT || key_code == WXK_NUMPAD_INSERT) && !event.HasAnyModifiers()) {
        intercept_key_events_ = !intercept_key_events_;
        UpdateBackgroundColour();
    } else if (key_code == WXK_SPACE && event.RawControlDown()) {
        ScheduleListRefresh();
    } else if (!intercept_key_events_ || (key_code == 'A' && event.GetModifiers() == wxMOD_CMD)) {
        event.Skip();
    } else if ((key_code == WXK_RETURN || key_code == WXK_NUMPAD_ENTER) && ShouldTakeResponsibilityForEnter()) {
        TakeResponsibilityForEnter(event.GetModifiers() == wxMOD_SHIFT);
    } else if (!text_ctrl_->IsEmpty() || event.CmdDown() || !HandleKeyInEmptyBox(key_code)) {
        GetCurrentList().EventCharHook(event);
    }
}

void AutoCompleteDropdown::EventMouseWheel(wxMouseEvent& event) {
    if (event.GetWheelAxis() != wxMOUSE_WHEEL_VERTICAL) return event.Skip();
    wheel_rotation_ += event.GetWheelRotation();
    const int notches = wheel_rotation_ / event.GetWheelDelta();
    wheel_rotation_ %= event.GetWheelDelta();
    if (notches == 0) return;

    ListBoxTagsAC& list = GetCurrentList();
    if (text_ctrl_->IsEmpty() && !list.HasValues()) {
        QueueCommand(notches > 0 ? EVT_SELECT_UP : EVT_SELECT_DOWN);
    } else if (!event.CmdDown()) {
        list.Scroll(-1, std::max(0, list.GetViewStart().y - notches * LINES_PER_WHEEL_NOTCH));
    } else if (notches > 0) {
        list.MoveSelectionUp();
    } else {
        list.MoveSelectionDown();
    }
}

void AutoCompleteDropdown::EventText() {
    const bool empty = text_ctrl_->IsEmpty();
    if (empty || context_.options().GetBoolean("autocomplete_results_fetch_automatically")) ScheduleListRefresh();
    if (!empty && !IsResultsPageShowing()) {
        // The toolkit moves the focus to the new page, and selects all text when the focus comes back.
        const long insertion_point = text_ctrl_->GetInsertionPoint();
        const bool had_focus = text_ctrl_->HasFocus();
        dropdown_notebook_->ChangeSelection(0);
        if (had_focus && !text_ctrl_->HasFocus()) {
            text_ctrl_->SetFocus();
            text_ctrl_->SetInsertionPoint(insertion_point);
        }
    }
}

bool AutoCompleteDropdown::TakeLines(std::string_view inserted) {
    std::vector<std::string> lines = DeserialiseNewlinedTexts(ComposeText(inserted));
    if (lines.size() <= 1) return false;
    tasks_.Post([this, lines = std::move(lines)] { EnterPastedLines(lines); });
    return true;
}

}  // namespace tarvel::client

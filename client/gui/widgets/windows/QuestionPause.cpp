#include "client/gui/widgets/windows/QuestionPause.h"

#include <cstdlib>

#include <wx/button.h>
#include <wx/settings.h>
#include <wx/textctrl.h>
#include <wx/utils.h>

#include "client/gui/widgets/presses/KeyWindow.h"
#include "client/gui/widgets/toolkit/CurrentEvent.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/UnenteredText.h"

namespace tarvel::client {

namespace {

// Both in milliseconds.
constexpr int CHECK_PERIOD = 50;
constexpr guint32 LONGEST_PAUSE = 3000;  // for whoever wants to answer, and presses again and again until it counts

bool IsTypingInEntryBox() {
    const auto* box = dynamic_cast<wxTextCtrl*>(wxWindow::FindFocus());
    return box && IsEntryBox(*box) && GetCurrentEvent(GDK_KEY_PRESS);
}

bool IsLetter(guint key) {
    const bool begins_letter = (key >= GDK_KEY_dead_grave && key <= GDK_KEY_dead_greek) || key == GDK_KEY_Multi_key;
    return begins_letter || g_unichar_isgraph(gdk_keyval_to_unicode(key));
}

bool IsForQuestion(guint key) {
    return key == GDK_KEY_Return || key == GDK_KEY_KP_Enter || key == GDK_KEY_Escape || key == GDK_KEY_Tab;
}

// Returns the first one.
wxButton* EnableButtons(wxWindow& window, bool enable) {
    wxButton* first = nullptr;
    for (wxWindow* child : window.GetChildren()) {
        auto* button = dynamic_cast<wxButton*>(child);
        if (button) button->Enable(enable);
        if (!button && !child->IsTopLevel()) button = EnableButtons(*child, enable);
        if (!first) first = button;
    }
    return first;
}

}  // namespace

QuestionPause::QuestionPause(NewDialog& question, Start start) : question_(question), start_(start) {
    if (start == IF_TYPING && !IsTypingInEntryBox()) return;
    g_signal_connect(question_.GetHandle(), "event", G_CALLBACK(TakeKey), this);
    question_.Bind(wxEVT_CHAR_HOOK, &QuestionPause::EventCharHook, this);
    question_.Bind(wxEVT_CLOSE_WINDOW, &QuestionPause::EventClose, this);
    timer_.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { Check(); });
    if (start == FROM_THE_BEGINNING) Prolong();
}

QuestionPause::~QuestionPause() {
    g_signal_handlers_disconnect_by_data(question_.GetHandle(), this);
    question_.Unbind(wxEVT_CHAR_HOOK, &QuestionPause::EventCharHook, this);
    question_.Unbind(wxEVT_CLOSE_WINDOW, &QuestionPause::EventClose, this);
}

// The toolkit has no key events for a window in which nothing can have the focus.
gboolean QuestionPause::TakeKey(GtkWidget* window, const GdkEvent* event, QuestionPause* self) {
    if (event->type != GDK_KEY_PRESS) return false;
    self->last_key_at_ = GetLastPressTime();
    const GdkEventKey& key = event->key;
    if (key.is_modifier || (key.state & (GDK_CONTROL_MASK | GDK_MOD1_MASK))) return false;
    const bool types_on =
        !HasAppeared(window) || (!IsForQuestion(key.keyval) && (self->timer_.IsRunning() || IsLetter(key.keyval)));
    if (types_on && !IsKeyRepeat()) self->Prolong();
    return IsKeyRepeat() || !self->last_press_.IsNoticed(key.time);
}

void QuestionPause::EventCharHook(wxKeyEvent& event) {
    last_key_at_ = GetLastPressTime();
    event.Skip(!timer_.IsRunning());
}

void QuestionPause::EventClose(wxCloseEvent& event) {
    timer_.IsRunning() && event.CanVeto() ? event.Veto() : event.Skip();
}

void QuestionPause::Prolong() {
    if (start_ == FROM_THE_BEGINNING && GetServerTime() - opened_at_ > LONGEST_PAUSE) return;
    last_press_.Begin();
    pointer_ = wxGetMousePosition();
    if (timer_.IsRunning()) return;
    auto* const focused = dynamic_cast<wxButton*>(wxWindow::FindFocus());
    focused_button_ = focused && GetTLP(focused) == &question_ ? focused : nullptr;
    EnableButtons(question_, false);
    timer_.Start(CHECK_PERIOD);
}

void QuestionPause::Check() {
    if (last_key_at_ != GetLastPressTime()) {  // a click
        last_key_at_ = GetLastPressTime();
        const wxPoint way = wxGetMousePosition() - pointer_;
        if (std::abs(way.x) <= wxSystemSettings::GetMetric(wxSYS_DCLICK_X) &&
            std::abs(way.y) <= wxSystemSettings::GetMetric(wxSYS_DCLICK_Y))
            Prolong();
    }
    if (!last_press_.IsNoticed(GetServerTime())) return;
    timer_.Stop();
    wxButton* const first = EnableButtons(question_, true);
    (focused_button_ ? focused_button_ : first)->SetFocus();
}

}  // namespace tarvel::client

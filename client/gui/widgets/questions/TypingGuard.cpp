#include "client/gui/widgets/questions/TypingGuard.h"

#include <limits>

#include <wx/dialog.h>
#include <wx/textctrl.h>

#include "client/gui/widgets/base/CurrentEvent.h"
#include "client/gui/widgets/base/KeyRepeat.h"
#include "client/gui/widgets/base/UnenteredText.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

constexpr double TIME_TO_READ = 1;  // second; whoever makes such a pause has seen the question

bool IsTypingInEntryBox() {
    const auto* box = dynamic_cast<wxTextCtrl*>(wxWindow::FindFocus());
    return box && IsEntryBox(*box) && GetCurrentEvent(GDK_KEY_PRESS);
}

bool IsLetter(guint key) {
    const bool begins_letter = (key >= GDK_KEY_dead_grave && key <= GDK_KEY_dead_greek) || key == GDK_KEY_Multi_key;
    return begins_letter || g_unichar_isgraph(gdk_keyval_to_unicode(key));
}

bool PressesButton(guint key) {
    return key == GDK_KEY_Return || key == GDK_KEY_KP_Enter || key == GDK_KEY_space;
}

}  // namespace

TypingGuard::TypingGuard(wxDialog& question)
    : question_(question), is_needed_(IsTypingInEntryBox()), last_letter_at_(-std::numeric_limits<double>::infinity()) {
    if (is_needed_) question_.Bind(wxEVT_CHAR_HOOK, &TypingGuard::EventCharHook, this);
}

TypingGuard::~TypingGuard() {
    if (is_needed_) question_.Unbind(wxEVT_CHAR_HOOK, &TypingGuard::EventCharHook, this);
}

void TypingGuard::EventCharHook(wxKeyEvent& event) {
    const GdkEventPtr press = GetCurrentEvent(GDK_KEY_PRESS);
    const bool is_shortcut = press && (press->key.state & (GDK_CONTROL_MASK | GDK_MOD1_MASK));
    if (!press || press->key.is_modifier || is_shortcut || press->key.keyval == GDK_KEY_Escape) return event.Skip();
    if (IsLetter(press->key.keyval)) {
        last_letter_at_ = GetUptime();
    } else if (GetUptime() - last_letter_at_ >= TIME_TO_READ) {
        event.Skip(!IsKeyRepeat() || !PressesButton(press->key.keyval));
    }
}

}  // namespace tarvel::client

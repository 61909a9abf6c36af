#include "client/gui/widgets/questions/TextForEntryBox.h"

#include <deque>
#include <limits>

#include <gtk/gtk.h>
#include <wx/dialog.h>
#include <wx/textctrl.h>
#include <wx/weakref.h>

#include "client/gui/widgets/base/KeyRepeat.h"
#include "client/gui/widgets/base/UnenteredText.h"
#include "client/gui/widgets/base/WindowHelpers.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

constexpr double TIME_TO_READ = 1;  // second; whoever makes such a pause has seen the question
constexpr double NEVER = -std::numeric_limits<double>::infinity();
constexpr guint RETRY_PERIOD = 50;        // milliseconds
constexpr guint SUGGESTIONS_DELAY = 500;  // milliseconds, for the box to find what the letters begin

using GdkEventPtr = std::unique_ptr<GdkEvent, decltype(&gdk_event_free)>;

GdkEventPtr GetCurrentKeyPress() {
    GdkEventPtr event(gtk_get_current_event(), gdk_event_free);
    if (event && event->type != GDK_KEY_PRESS) event.reset();
    return event;
}

bool IsEnter(guint key) {
    return key == GDK_KEY_Return || key == GDK_KEY_KP_Enter;
}

bool ChoosesSuggestion(guint key) {
    return key == GDK_KEY_Down || key == GDK_KEY_Up || key == GDK_KEY_KP_Down || key == GDK_KEY_KP_Up;
}

bool IsLetter(guint key) {
    const bool begins_letter = (key >= GDK_KEY_dead_grave && key <= GDK_KEY_dead_greek) || key == GDK_KEY_Multi_key;
    return begins_letter || g_unichar_isgraph(gdk_keyval_to_unicode(key));
}

}  // namespace

// The key presses that a box has yet to get. They wait while another dialog or a menu is open.
class TextForEntryBox::Keys : public std::enable_shared_from_this<Keys> {
public:
    explicit Keys(wxTextCtrl* box) : box_(box) {}

    // Null unless a key that was pressed in an entry box is being handled.
    static std::shared_ptr<Keys> FindForCurrentKey() {
        static std::weak_ptr<Keys> latest;
        if (!GetCurrentKeyPress()) return nullptr;
        std::shared_ptr<Keys> keys = latest.lock();
        wxWindow* focus = wxWindow::FindFocus();
        // Right after a question the focus is not back yet.
        if (!focus && keys && keys->is_sending_) return keys;
        auto* box = dynamic_cast<wxTextCtrl*>(focus);
        if (!box || !IsEntryBox(*box)) return nullptr;
        if (!keys || keys->box_ != box) latest = keys = std::make_shared<Keys>(box);
        return keys;
    }

    void Add(GdkEventPtr key) { keys_.push_back(std::move(key)); }

    // As soon as the current event is handled, but before the keys that are pressed from now on.
    void SendSoon() {
        if (!keys_.empty()) g_idle_add_full(G_PRIORITY_HIGH, Send, NewReference(), DeleteReference);
    }

private:
    gpointer NewReference() { return new std::shared_ptr<Keys>(shared_from_this()); }
    static void DeleteReference(gpointer reference) { delete static_cast<std::shared_ptr<Keys>*>(reference); }
    static gboolean Send(gpointer reference) {
        (*static_cast<std::shared_ptr<Keys>*>(reference))->SendAll();
        return G_SOURCE_REMOVE;
    }

    void SendLater(guint milliseconds) {
        g_timeout_add_full(G_PRIORITY_DEFAULT, milliseconds, Send, NewReference(), DeleteReference);
    }

    void SendAll() {
        while (!keys_.empty()) {
            GtkWidget* window = box_ ? GetTLP(box_)->GetHandle() : nullptr;
            if (!window || gtk_window_get_focus(GTK_WINDOW(window)) != box_->GetHandle()) return keys_.clear();
            GtkWidget* grab = gtk_window_group_get_current_grab(gtk_window_get_group(GTK_WINDOW(window)));
            if (grab && grab != window) return SendLater(RETRY_PERIOD);
            if (ChoosesSuggestion(keys_.front()->key.keyval) && !std::exchange(has_suggestions_, true))
                return SendLater(SUGGESTIONS_DELAY);
            const GdkEventPtr key = std::move(keys_.front());
            keys_.pop_front();
            has_suggestions_ &= !IsLetter(key->key.keyval);
            SendKey(*key, window);
        }
    }

    // It may open the next question.
    void SendKey(GdkEvent& key, GtkWidget* window) {
        g_set_object(&key.key.window, gtk_widget_get_window(window));
        key.key.send_event = true;  // or IsKeyRepeat would take the key for one that is held down
        const bool was_sending = std::exchange(is_sending_, true);
        gtk_main_do_event(&key);
        is_sending_ = was_sending;
    }

    const wxWeakRef<wxTextCtrl> box_;
    std::deque<GdkEventPtr> keys_;
    bool is_sending_ = false;
    bool has_suggestions_ = false;
};

TextForEntryBox::TextForEntryBox(wxDialog& question)
    : question_(question), keys_(Keys::FindForCurrentKey()), last_letter_at_(NEVER) {
    if (keys_) question_.Bind(wxEVT_CHAR_HOOK, &TextForEntryBox::EventCharHook, this);
}

TextForEntryBox::~TextForEntryBox() {
    if (!keys_) return;
    question_.Unbind(wxEVT_CHAR_HOOK, &TextForEntryBox::EventCharHook, this);
    keys_->SendSoon();
}

void TextForEntryBox::EventCharHook(wxKeyEvent& event) {
    GdkEventPtr press = GetCurrentKeyPress();
    if (!press || press->key.is_modifier) return event.Skip();
    const guint key = press->key.keyval;
    if (!(press->key.state & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) && IsText(key)) return keys_->Add(std::move(press));
    last_letter_at_ = NEVER;
    event.Skip(!IsKeyRepeat() || !(IsEnter(key) || key == GDK_KEY_space));
}

bool TextForEntryBox::IsText(unsigned key) {
    const double now = GetUptime();
    if (IsLetter(key)) {
        last_letter_at_ = now;
        return line_has_letters_ = true;
    }
    if (now - last_letter_at_ >= TIME_TO_READ || key == GDK_KEY_Escape) return false;
    return IsEnter(key) ? std::exchange(line_has_letters_, false) : line_has_letters_;
}

}  // namespace tarvel::client

#include "client/gui/widgets/base/KeyRepeat.h"

#include <map>
#include <utility>

#include <wx/settings.h>

#include "client/gui/widgets/base/CurrentEvent.h"

namespace tarvel::client {

namespace {

// Milliseconds. After a longer pause it is a press: another program got the release.
constexpr guint32 LONGEST_REPEAT_DELAY = 2000;

struct KeyPress {
    guint32 time = 0;
    bool is_repeat = false;
};

std::map<guint16, KeyPress> keys_down;  // and the last event of each

struct WindowKey {
    guint16 code = 0;
    guint32 time = 0;
    const GdkWindow* window = nullptr;  // may be gone
};

WindowKey last_press, press_before;

gboolean FollowKey(GSignalInvocationHint*, guint, const GValue* arguments, gpointer) {
    const GdkEventKey& event = static_cast<GdkEvent*>(g_value_get_boxed(&arguments[1]))->key;
    if (event.type == GDK_KEY_RELEASE) {
        keys_down.erase(event.hardware_keycode);
        return true;  // stay connected
    }
    if (event.time != last_press.time || event.hardware_keycode != last_press.code) {
        press_before = std::exchange(last_press, {event.hardware_keycode, event.time, event.window});
    }
    KeyPress& last = keys_down.try_emplace(event.hardware_keycode, KeyPress{event.time}).first->second;
    if (event.time != last.time) {  // each widget on its way gets the event
        last = {event.time, event.time - last.time < LONGEST_REPEAT_DELAY};
    }
    return true;
}

}  // namespace

void FollowKeys() {
    static const bool connected = [] {
        g_type_class_ref(GTK_TYPE_WIDGET);
        for (const char* signal : {"key-press-event", "key-release-event"}) {
            g_signal_add_emission_hook(g_signal_lookup(signal, GTK_TYPE_WIDGET), 0, FollowKey, nullptr, nullptr);
        }
        return true;
    }();
    static_cast<void>(connected);
}

bool IsKeyRepeat() {
    const GdkEventPtr event = GetCurrentEvent(GDK_KEY_PRESS);
    if (!event) return false;
    const auto key = keys_down.find(event->key.hardware_keycode);
    return key != keys_down.end() && key->second.is_repeat && key->second.time == event->key.time;
}

bool IsDoublePress() {
    const GdkEventPtr event = GetCurrentEvent(GDK_KEY_PRESS);
    return event && event->key.hardware_keycode == press_before.code && event->key.window != press_before.window &&
           event->key.time - press_before.time < static_cast<guint32>(wxSystemSettings::GetMetric(wxSYS_DCLICK_MSEC));
}

}  // namespace tarvel::client

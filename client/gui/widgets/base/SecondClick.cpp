#include "client/gui/widgets/base/SecondClick.h"

#include <cstdlib>

#include <wx/settings.h>
#include <wx/toplevel.h>

#include "client/gui/widgets/base/CurrentEvent.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

struct Click {
    guint32 time = 0;  // milliseconds, as the events say: a busy program handles the second click late
    double x = -1000;
    double y = -1000;
};

Click closing_click;

bool IsSecondClick(const GdkEventButton& press) {
    return press.time - closing_click.time < static_cast<guint32>(wxSystemSettings::GetMetric(wxSYS_DCLICK_MSEC)) &&
           std::abs(press.x_root - closing_click.x) <= wxSystemSettings::GetMetric(wxSYS_DCLICK_X) &&
           std::abs(press.y_root - closing_click.y) <= wxSystemSettings::GetMetric(wxSYS_DCLICK_Y);
}

void TakeSecondClick(GtkGesture* gesture) {
    const GdkEvent* press = gtk_gesture_get_last_event(gesture, nullptr);
    if (press && press->type == GDK_BUTTON_PRESS && IsSecondClick(press->button))
        gtk_gesture_set_state(gesture, GTK_EVENT_SEQUENCE_CLAIMED);
}

}  // namespace

void DropSecondClicks(wxTopLevelWindow* window) {
    GtkGesture* const gesture = gtk_gesture_multi_press_new(window->GetHandle());
    gtk_event_controller_set_propagation_phase(GTK_EVENT_CONTROLLER(gesture), GTK_PHASE_CAPTURE);
    g_signal_connect(gesture, "pressed", G_CALLBACK(TakeSecondClick), nullptr);
    g_object_set_data_full(G_OBJECT(window->GetHandle()), "second-clicks", gesture, g_object_unref);
}

void NoteClosingClick() {
    const GdkEventPtr event = GetCurrentEvent(GDK_BUTTON_RELEASE);
    if (event) closing_click = {event->button.time, event->button.x_root, event->button.y_root};
}

bool IsJustNow(double uptime) {
    return (GetUptime() - uptime) * 1000 < wxSystemSettings::GetMetric(wxSYS_DCLICK_MSEC);
}

}  // namespace tarvel::client

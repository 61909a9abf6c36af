#include "client/gui/widgets/base/SecondClick.h"

#include <cstdlib>

#include <wx/event.h>
#include <wx/settings.h>
#include <wx/window.h>

#include "client/gui/widgets/base/CurrentEvent.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

struct Click {
    unsigned long time = 0;  // milliseconds, as the events say: a busy program handles the second click late
    wxPoint position{-1000, -1000};
};

Click closing_click;

}  // namespace

void NoteEndOfDialog() {
    const GdkEventPtr event = GetCurrentEvent(GDK_BUTTON_RELEASE);
    if (!event) return;  // it was ended by a key
    closing_click = {event->button.time,
                     {static_cast<int>(event->button.x_root), static_cast<int>(event->button.y_root)}};
}

bool IsSecondClick(const wxWindow& window, const wxMouseEvent& press) {
    const auto time = static_cast<unsigned long>(press.GetTimestamp());
    const wxPoint distance = window.ClientToScreen(press.GetPosition()) - closing_click.position;
    return time - closing_click.time < static_cast<unsigned long>(wxSystemSettings::GetMetric(wxSYS_DCLICK_MSEC)) &&
           std::abs(distance.x) <= wxSystemSettings::GetMetric(wxSYS_DCLICK_X) &&
           std::abs(distance.y) <= wxSystemSettings::GetMetric(wxSYS_DCLICK_Y);
}

bool IsJustNow(double uptime) {
    return (GetUptime() - uptime) * 1000 < wxSystemSettings::GetMetric(wxSYS_DCLICK_MSEC);
}

}  // namespace tarvel::client

#include "client/gui/widgets/base/RowActivation.h"

#include <gtk/gtk.h>
#include <wx/listbox.h>

namespace tarvel::client {

namespace {

// Before anyone else gets the key, the toolkit's first handler turns Enter into a double click and then presses the
// default button.
void DropToolkitsEnter(wxListBox* list) {
    GtkWidget* rows = gtk_bin_get_child(GTK_BIN(list->GetHandle()));
    const guint key_press = g_signal_lookup("key-press-event", GTK_TYPE_WIDGET);
    const gulong handler = g_signal_handler_find(rows, GSignalMatchType(G_SIGNAL_MATCH_ID | G_SIGNAL_MATCH_DATA),
                                                 key_press, 0, nullptr, nullptr, list);
    if (handler) g_signal_handler_disconnect(rows, handler);
}

}  // namespace

void OnRowActivated(wxListBox* list, std::function<void()> callback) {
    DropToolkitsEnter(list);
    list->Bind(wxEVT_LISTBOX_DCLICK, [callback](wxCommandEvent&) { callback(); });
    list->Bind(wxEVT_CHAR_HOOK, [list, callback = std::move(callback)](wxKeyEvent& event) {
        const bool is_enter = event.GetKeyCode() == WXK_RETURN || event.GetKeyCode() == WXK_NUMPAD_ENTER;
        wxArrayInt rows;
        if (!is_enter || list->GetSelections(rows) == 0) return event.Skip();
        callback();
    });
}

}  // namespace tarvel::client

#include "client/gui/widgets/toolkit/RowActivation.h"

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

// While no row is selected, the toolkit's first step leaves out the row that has the cursor.
void SelectCursorRow(wxListBox* list) {
    auto* rows = GTK_TREE_VIEW(gtk_bin_get_child(GTK_BIN(list->GetHandle())));
    GtkTreePath* path = nullptr;
    gtk_tree_view_get_cursor(rows, &path, nullptr);
    if (!path) path = gtk_tree_path_new_first();
    gtk_tree_view_set_cursor(rows, path, nullptr, false);
    gtk_tree_path_free(path);
}

void HandleRows(wxListBox* list, const std::function<void()>& callback, bool enter_needs_selection) {
    DropToolkitsEnter(list);
    list->Bind(wxEVT_LISTBOX_DCLICK, [callback](wxCommandEvent&) { callback(); });
    list->Bind(wxEVT_CHAR_HOOK, [=](wxKeyEvent& event) {
        const int key = event.GetKeyCode();
        const bool is_enter = key == WXK_RETURN || key == WXK_NUMPAD_ENTER;
        const bool is_step = (key == WXK_DOWN || key == WXK_UP) && event.GetModifiers() == wxMOD_NONE;
        wxArrayInt selected;
        const bool has_selection = list->GetSelections(selected) > 0;
        if (is_enter && has_selection) {
            callback();
        } else if (is_step && !has_selection && !list->IsEmpty()) {
            SelectCursorRow(list);
        } else {
            event.Skip(!is_enter || !enter_needs_selection);
        }
    });
}

}  // namespace

void OnRowActivated(wxListBox* list, std::function<void()> callback) {
    HandleRows(list, callback, false);
}

void RemoveRowOnActivation(wxListBox* list, std::function<void()> remove) {
    HandleRows(list, remove, true);
}

}  // namespace tarvel::client

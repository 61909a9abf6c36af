#include "client/gui/widgets/base/Drag.h"

#include <string>
#include <utility>
#include <vector>

#include <wx/dataobj.h>
#include <wx/window.h>

#include "client/gui/widgets/base/CurrentEvent.h"
#include "client/gui/widgets/base/WindowHelpers.h"

namespace tarvel::client {

namespace {

// Belongs to the handlers on the window, which may be gone before the drag has ended.
struct Drag {
    std::unique_ptr<wxDataObject> data;
    std::function<void()> on_taken;
    wxWindow* window = nullptr;
    GdkDragContext* context = nullptr;  // tells it from a drag before, whose target has not answered yet
    bool is_taken = false;
};

void GiveData(GtkWidget*, GdkDragContext* context, GtkSelectionData* selection, guint, guint, Drag* drag) {
    GdkAtom const target = gtk_selection_data_get_target(selection);
    const wxDataFormat format(target);
    if (context != drag->context || !drag->data->IsSupportedFormat(format)) return;
    std::string bytes(drag->data->GetDataSize(format), '\0');
    if (bytes.empty() || !drag->data->GetDataHere(format, bytes.data())) return;
    gtk_selection_data_set(selection, target, 8, reinterpret_cast<const guchar*>(bytes.data()),
                           static_cast<gint>(bytes.size()));
    drag->is_taken = true;
}

// The target may have read the data though: some do as soon as the pointer is over them.
gboolean FailDrag(GtkWidget* source, GdkDragContext* context, GtkDragResult, Drag* drag) {
    if (context == drag->context) g_signal_handlers_disconnect_by_data(source, drag);
    return false;
}

void EndDrag(GtkWidget* source, GdkDragContext* context, Drag* drag) {
    if (context != drag->context) return;
    // Under KDE, a drag that the target has not accepted may end like one that it has.
    const bool is_accepted = gdk_drag_context_get_selected_action(context) != 0;
    if (drag->is_taken && is_accepted && drag->on_taken) drag->window->CallAfter(drag->on_taken);
    g_signal_handlers_disconnect_by_data(source, drag);
}

void DeleteDrag(gpointer drag, GClosure*) {
    delete static_cast<Drag*>(drag);
}

}  // namespace

void StartDrag(wxWindow* window, std::unique_ptr<wxDataObject> data, DragActions actions,
               std::function<void()> on_taken) {
    const GdkEventPtr event(gtk_get_current_event(), gdk_event_free);
    if (!event) return;
    std::vector<wxDataFormat> formats(data->GetFormatCount());
    data->GetAllFormats(formats.data());
    GtkTargetList* const targets = gtk_target_list_new(nullptr, 0);
    for (const wxDataFormat& format : formats) gtk_target_list_add(targets, format, 0, 0);
    const int allowed = GDK_ACTION_COPY | (actions == DragActions::COPY_OR_MOVE ? GDK_ACTION_MOVE : 0);

    wxWindow* const top = GetTLP(window);  // a panel may be replaced meanwhile
    GtkWidget* const source = top->GetHandle();
    GdkDragContext* const context = gtk_drag_begin_with_coordinates(
        source, targets, static_cast<GdkDragAction>(allowed), GDK_BUTTON_PRIMARY, event.get(), -1, -1);
    gtk_target_list_unref(targets);
    if (!context) return;  // another program holds the pointer
    auto* const drag = new Drag{std::move(data), std::move(on_taken), top, context};
    g_signal_connect(source, "drag-data-get", G_CALLBACK(GiveData), drag);
    g_signal_connect(source, "drag-failed", G_CALLBACK(FailDrag), drag);
    g_signal_connect_data(source, "drag-end", G_CALLBACK(EndDrag), drag, DeleteDrag, {});
}

}  // namespace tarvel::client

#include "client/gui/widgets/windows/Drag.h"

#include <string>
#include <utility>
#include <vector>

#include <wx/dataobj.h>
#include <wx/window.h>

#include "client/gui/widgets/presses/InView.h"
#include "client/gui/widgets/toolkit/CurrentEvent.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"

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

// When the button is released, GDK drops where the target last heard of the pointer, or cancels the drag if the target
// has not accepted it yet. After a quick drag, or while the client is busy, the messages to the client's own windows
// and their answers are still in GDK's queue. So the release goes to the end of that queue, with its position: twice,
// as a target is told of no position before it has answered for the last one. Returns false once that is done.
bool PostponeRelease(GdkDragContext* context) {
    constexpr int MAX_TIMES = 2;
    constexpr char NUM_TIMES[] = "tarvel-times-postponed";
    const int num_times = GPOINTER_TO_INT(g_object_get_data(G_OBJECT(context), NUM_TIMES));
    GdkWindow* const target = gdk_drag_context_get_dest_window(context);
    const bool is_other_program = target && gdk_window_get_window_type(target) == GDK_WINDOW_FOREIGN;
    const MouseRelease& release = GetLastRelease();
    const bool is_key = static_cast<gint32>(release.time - GetLastPressTime()) < 0;  // Enter drops, too
    if (num_times == MAX_TIMES || is_other_program || is_key) return false;
    g_object_set_data(G_OBJECT(context), NUM_TIMES, GINT_TO_POINTER(num_times + 1));

    const auto put = [&](GdkEventType type, auto member) {
        const GdkEventPtr event(gdk_event_new(type), gdk_event_free);
        auto& details = (*event).*member;
        details.window = GDK_WINDOW(g_object_ref(gdk_drag_context_get_source_window(context)));
        details.time = release.time;
        details.x_root = release.x;
        details.y_root = release.y;
        details.state = release.keys;
        gdk_event_set_device(event.get(), gdk_drag_context_get_device(context));
        gdk_event_put(event.get());
    };
    put(GDK_MOTION_NOTIFY, &GdkEvent::motion);
    put(GDK_BUTTON_RELEASE, &GdkEvent::button);
    return true;
}

void Drop(GdkDragContext* context) {
    if (PostponeRelease(context)) g_signal_stop_emission_by_name(context, "drop-performed");
}

void Cancel(GdkDragContext* context, GdkDragCancelReason reason) {
    if (reason == GDK_DRAG_CANCEL_NO_TARGET && PostponeRelease(context))
        g_signal_stop_emission_by_name(context, "cancel");
}

// GTK's own handlers come after these.
void BeginDrag(GtkWidget*, GdkDragContext* context) {
    g_signal_connect(context, "drop-performed", G_CALLBACK(Drop), nullptr);
    g_signal_connect(context, "cancel", G_CALLBACK(Cancel), nullptr);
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
    const gulong begin = g_signal_connect(source, "drag-begin", G_CALLBACK(BeginDrag), nullptr);
    GdkDragContext* const context = gtk_drag_begin_with_coordinates(
        source, targets, static_cast<GdkDragAction>(allowed), GDK_BUTTON_PRIMARY, event.get(), -1, -1);
    g_signal_handler_disconnect(source, begin);
    gtk_target_list_unref(targets);
    if (!context) return;  // another program holds the pointer
    auto* const drag = new Drag{std::move(data), std::move(on_taken), top, context};
    g_signal_connect(source, "drag-data-get", G_CALLBACK(GiveData), drag);
    g_signal_connect(source, "drag-failed", G_CALLBACK(FailDrag), drag);
    g_signal_connect_data(source, "drag-end", G_CALLBACK(EndDrag), drag, DeleteDrag, {});
}

}  // namespace tarvel::client

#include "client/gui/widgets/toolkit/SpokenNames.h"

#include <string>

#include <gtk/gtk.h>

namespace tarvel::client {

void SetSpokenName(wxWindow* window, std::string_view name) {
    GtkWidget* widget = window->m_wxwindow ? window->m_wxwindow : window->GetHandle();
    atk_object_set_name(gtk_widget_get_accessible(widget), std::string(name).c_str());
}

void SetSpokenLabel(const LayoutItem& control, wxWindow* label) {
    if (control.sizer) {
        for (const wxSizerItem* item : control.sizer->GetChildren()) {
            SetSpokenLabel(item->IsSizer() ? LayoutItem(item->GetSizer()) : LayoutItem(item->GetWindow()), label);
        }
    }
    if (!control.window || control.window->IsTopLevel()) return;
    atk_object_add_relationship(gtk_widget_get_accessible(control.window->GetHandle()), ATK_RELATION_LABELLED_BY,
                                gtk_widget_get_accessible(label->GetHandle()));
    for (wxWindow* part : control.window->GetChildren()) SetSpokenLabel(part, label);
}

}  // namespace tarvel::client

#include "client/gui/widgets/toolkit/SharedStyles.h"

#include <set>

#include <gtk/gtk.h>

namespace tarvel::client {

void AddSharedStyle(wxWindow* window, const std::string& style_class, const std::string& css) {
    static std::set<std::string> known_classes;
    if (known_classes.insert(style_class).second) {
        GtkCssProvider* provider = gtk_css_provider_new();
        gtk_css_provider_load_from_data(provider, css.c_str(), -1, nullptr);
        gtk_style_context_add_provider_for_screen(gdk_screen_get_default(), GTK_STYLE_PROVIDER(provider),
                                                  GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
        g_object_unref(provider);
    }
    gtk_style_context_add_class(gtk_widget_get_style_context(window->GetHandle()), style_class.c_str());
}

void LowerTabs(wxWindow* notebook) {
    AddSharedStyle(notebook, "low-tabs",
                   ".low-tabs > header tab { min-height: 22px; padding-top: 2px; padding-bottom: 2px; }");
}

}  // namespace tarvel::client

#include "client/gui/manage/options/OptionsPage.h"

#include <gtk/gtk.h>

#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/base/GUIContext.h"

namespace tarvel::client {

OptionsPage::OptionsPage(wxWindow* parent, GUIContext& context)
    : ResizingScrolledPanel(parent), context_(context), legacy_(context.legacy_options().Load()) {
    // An overlay scrollbar is hidden at rest, so a long page would look as if it ended with the window.
    gtk_scrolled_window_set_overlay_scrolling(GTK_SCROLLED_WINDOW(GetHandle()), false);
}

void OptionsPage::UpdateOptions(LegacyOptions& legacy, ClientOptions& options) const {
    for (const Commit& commit : commits_) commit(legacy, options);
}

}  // namespace tarvel::client

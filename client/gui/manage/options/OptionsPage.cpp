#include "client/gui/manage/options/OptionsPage.h"

#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

OptionsPage::OptionsPage(wxWindow* parent, GUIContext& context)
    : ResizingScrolledPanel(parent), context_(context), legacy_(context.legacy_options().Load()) {}

void OptionsPage::UpdateOptions(LegacyOptions& legacy, ClientOptions& options) const {
    for (const Commit& commit : commits_) commit(legacy, options);
}

}  // namespace tarvel::client

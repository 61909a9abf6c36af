#include "client/gui/pages/thumbnails/MediaPanelLoading.h"

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

MediaPanelLoading::MediaPanelLoading(wxWindow* parent, GUIContext& context, Bytes page_key, ServiceKey file_service_key)
    : MediaPanel(parent, context, std::move(page_key), std::move(file_service_key), {}) {
    UpdateBackgroundColour();
    tasks_.Subscribe(topic::set_num_query_results, [this](const Bytes& key, int64_t current, int64_t max) {
        if (key != GetPageKey()) return;
        current_and_max_ = {current, max};
        PublishSelectionChange();
    });
}

std::string MediaPanelLoading::GetPrettyStatus() const {
    if (!current_and_max_) return "Loading…";
    return fmt::format("Loading… {} of {}", ToHumanInt(current_and_max_->first), ToHumanInt(current_and_max_->second));
}

void MediaPanelLoading::RedrawAll() {
    UpdateBackgroundColour();
    Refresh();
}

void MediaPanelLoading::UpdateBackgroundColour() {
    SetBackgroundColour(ToWx(context_.options().GetColour(COLOUR_THUMBGRID_BACKGROUND)));
}

}  // namespace tarvel::client

#pragma once

#include "client/gui/pages/thumbnails/MediaPanel.h"

namespace tarvel::client {

// The empty panel that a page shows while its search runs. Its status text tells how many results have loaded.
class MediaPanelLoading : public MediaPanel {
public:
    MediaPanelLoading(wxWindow* parent, GUIContext& context, Bytes page_key, ServiceKey file_service_key);

    std::string GetPrettyStatus() const override;

private:
    void RedrawAll() override;
    void UpdateBackgroundColour();

    std::optional<std::pair<int64_t, int64_t>> current_and_max_;
};

}  // namespace tarvel::client

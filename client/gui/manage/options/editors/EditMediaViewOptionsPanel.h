#pragma once

#include "client/core/options/OptionValues.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class CheckBox;
template <class T>
class BetterChoice;

// Whether a viewer draws the file itself, so that the zoom options count.
constexpr bool ShowsMedia(MediaViewerAction action) {
    return action < MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON;
}

// Edits how the media viewer and the preview show one file type. A type that no viewer can draw has no zoom controls,
// and keeps its zoom options.
class EditMediaViewOptionsPanel : public EditPanel<MediaViewOptions> {
public:
    EditMediaViewOptionsPanel(wxWindow* parent, Mime mime, const MediaViewOptions& view);

    MediaViewOptions GetValue() override;

private:
    wxWindow* MakeZoomControls();

    const MediaZoomOptions original_zoom_;
    BetterChoice<MediaViewerAction>* media_action_;
    BetterChoice<MediaViewerAction>* preview_action_;
    wxPanel* zoom_panel_ = nullptr;  // the parent of all that follow
    BetterChoice<MediaViewerScale>* media_scale_up_ = nullptr;
    BetterChoice<MediaViewerScale>* media_scale_down_ = nullptr;
    BetterChoice<MediaViewerScale>* preview_scale_up_ = nullptr;
    BetterChoice<MediaViewerScale>* preview_scale_down_ = nullptr;
    CheckBox* exact_zooms_only_ = nullptr;
    BetterChoice<ZoomQuality>* scale_up_quality_ = nullptr;
    BetterChoice<ZoomQuality>* scale_down_quality_ = nullptr;
};

}  // namespace tarvel::client

#include "client/gui/manage/options/editors/EditMediaViewOptionsPanel.h"

#include "client/gui/manage/options/OptionGroup.h"

namespace tarvel::client {
namespace {

BetterChoice<MediaViewerAction>* MakeActionChoice(wxWindow* parent, Mime mime, MediaViewerAction value,
                                                  bool for_preview) {
    auto* choice = new BetterChoice<MediaViewerAction>(parent);
    for (const auto& [action, text] : media_viewer_action_string_lookup) {
        if (for_preview && action == MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY) continue;
        if (CanShowMediaAs(mime, action)) choice->Append(text, action);
    }
    // A viewer falls back to the same action when it cannot do the stored one.
    if (!choice->SetValue(value)) choice->SetValue(MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON);
    return choice;
}

}  // namespace

EditMediaViewOptionsPanel::EditMediaViewOptionsPanel(wxWindow* parent, Mime mime, const MediaViewOptions& view)
    : EditPanel(parent), original_zoom_(view.zoom) {
    media_action_ = MakeActionChoice(this, mime, view.media_action, false);
    preview_action_ = MakeActionChoice(this, mime, view.preview_action, true);
    SetSizer(Column({
        new BetterStaticText(this, fmt::format("Setting media view options for {}.", mime_string_lookup[mime])),
        WrapInGrid(this, {{"media viewer show action:", media_action_}, {"preview show action:", preview_action_}}),
        CanShowMediaAs(mime, MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL) ? MakeZoomControls() : nullptr,
    }));

    const auto enable_zoom = [this] {
        if (zoom_panel_)
            zoom_panel_->Enable(ShowsMedia(media_action_->GetValue()) || ShowsMedia(preview_action_->GetValue()));
    };
    media_action_->OnChange(enable_zoom);
    preview_action_->OnChange(enable_zoom);
}

wxWindow* EditMediaViewOptionsPanel::MakeZoomControls() {
    zoom_panel_ = new wxPanel(this);
    const auto scale = [this](MediaViewerScale value) {
        return new BetterChoice(zoom_panel_, ToChoices<MediaViewerScale>(media_viewer_scale_string_lookup), value);
    };
    const auto quality = [this](const std::vector<ZoomQuality>& offered, ZoomQuality value) {
        return new BetterChoice(zoom_panel_, ToChoices<ZoomQuality>(zoom_string_lookup, offered), value);
    };
    media_scale_up_ = scale(original_zoom_.media_scale_up);
    media_scale_down_ = scale(original_zoom_.media_scale_down);
    preview_scale_up_ = scale(original_zoom_.preview_scale_up);
    preview_scale_down_ = scale(original_zoom_.preview_scale_down);
    exact_zooms_only_ = new CheckBox(zoom_panel_, "only permit half and double zooms", original_zoom_.exact_zooms_only);
    SetToolTipText(exact_zooms_only_,
                   "This limits zooms to 25%, 50%, 100%, 200%, 400%, and so on. It makes for fast resize and is useful "
                   "for files that often have flat colours and hard edges, which often scale badly otherwise. The "
                   "'canvas fit' zoom will still be inserted.");
    scale_up_quality_ =
        quality({ZOOM_NEAREST, ZOOM_LINEAR, ZOOM_CUBIC, ZOOM_LANCZOS4}, original_zoom_.scale_up_quality);
    scale_down_quality_ = quality({ZOOM_NEAREST, ZOOM_LINEAR, ZOOM_AREA}, original_zoom_.scale_down_quality);

    zoom_panel_->SetSizer(Column({
        WrapInGrid(zoom_panel_, {{"if the media is smaller than the media viewer canvas: ", media_scale_up_},
                                 {"if the media is larger than the media viewer canvas: ", media_scale_down_},
                                 {"if the media is smaller than the preview canvas: ", preview_scale_up_},
                                 {"if the media is larger than the preview canvas: ", preview_scale_down_}}),
        exact_zooms_only_,
        new BetterStaticText(
            zoom_panel_,
            "Nearest neighbour is fast and ugly, 8x8 lanczos and area resampling are slower but beautiful."),
        WrapInGrid(zoom_panel_, {{">100% (interpolation) quality:", scale_up_quality_},
                                 {"<100% (decimation) quality:", scale_down_quality_}}),
    }));
    return zoom_panel_;
}

MediaViewOptions EditMediaViewOptionsPanel::GetValue() {
    MediaViewOptions view{media_action_->GetValue(), preview_action_->GetValue(), original_zoom_};
    if (zoom_panel_) {
        view.zoom = {media_scale_up_->GetValue(),     media_scale_down_->GetValue(), preview_scale_up_->GetValue(),
                     preview_scale_down_->GetValue(), exact_zooms_only_->GetValue(), scale_up_quality_->GetValue(),
                     scale_down_quality_->GetValue()};
    }
    return view;
}

}  // namespace tarvel::client

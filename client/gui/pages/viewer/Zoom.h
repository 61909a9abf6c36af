#pragma once

#include <optional>
#include <vector>

#include <wx/gdicmn.h>

#include "client/core/ClientConstants.h"
#include "client/core/options/OptionValues.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

// How large a canvas shows a file. Plain functions that need no window.

inline constexpr int ANIMATED_SCANBAR_HEIGHT = 20;
inline constexpr int ANIMATED_SCANBAR_CARET_WIDTH = 10;
inline const wxSize OPEN_EXTERNALLY_BUTTON_SIZE(200, 45);

bool ShouldHaveAnimationBar(const Media& media);
bool IsStaticImage(const Media& media);

bool IsDoNotShowAction(MediaViewerAction action);
bool IsZoomableAction(MediaViewerAction action);  // the file itself is shown, at once or behind the embed button

// The room that a canvas of this size has for the file.
wxSize CalculateCanvasMediaSize(const Media& media, wxSize canvas_size);
wxSize CalculateMediaSize(const Media& media, double zoom);
// With the scanbar, or the size of the open-externally panel. Throws for the do-not-show actions.
wxSize CalculateMediaContainerSize(const Media& media, double zoom, MediaViewerAction action,
                                   wxSize thumbnail_dimensions);

// The user's options for one type of file in one kind of canvas.
struct ZoomRules {
    MediaViewerScale scale_up;
    MediaViewerScale scale_down;
    bool exact_zooms_only;  // powers of two in place of the ladder
    std::vector<double> ladder;
};

struct CanvasZooms {
    double default_zoom = 1;
    double canvas_zoom = 1;  // at which the file just fits
};

CanvasZooms CalculateCanvasZooms(const Media& media, wxSize canvas_size, MediaViewerAction action,
                                 const ZoomRules& rules);

// The next step. No value at the end of the ladder.
std::optional<double> GetLargerZoom(double zoom, double canvas_zoom, const ZoomRules& rules);
std::optional<double> GetSmallerZoom(double zoom, double canvas_zoom, const ZoomRules& rules);

wxPoint GetCentredPosition(wxSize size, wxSize canvas_size);

}  // namespace tarvel::client

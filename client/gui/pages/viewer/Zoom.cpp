#include "client/gui/pages/viewer/Zoom.h"

#include <algorithm>
#include <cmath>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/ImageHandling.h"

namespace tarvel::client {

namespace {

// The zooms that are steps near `zoom`.
std::vector<double> GetSteps(double zoom, const ZoomRules& rules) {
    if (!rules.exact_zooms_only) return rules.ladder;
    const double power = std::ldexp(1.0, std::ilogb(zoom));
    return {power / 2, power, power * 2};
}

std::optional<double> GetLargestBelow(const std::vector<double>& zooms, double limit) {
    std::optional<double> best;
    for (const double zoom : zooms) {
        if (zoom > 0 && zoom < limit && (!best || zoom > *best)) best = zoom;
    }
    return best;
}

double GetMaxRegularZoom(double canvas_zoom, const ZoomRules& rules) {
    if (!rules.exact_zooms_only) return GetLargestBelow(rules.ladder, canvas_zoom).value_or(canvas_zoom);
    double zoom = 1;
    while (zoom * 2 < canvas_zoom) zoom *= 2;
    while (zoom > canvas_zoom) zoom /= 2;
    return zoom;
}

}  // namespace

bool ShouldHaveAnimationBar(const Media& media) {
    const Mime mime = media.GetMime();
    return ((mime == IMAGE_GIF || mime == APPLICATION_FLASH) && media.HasDuration()) || Contains(NATIVE_VIDEO, mime);
}

bool IsStaticImage(const Media& media) {
    return Contains(IMAGES, media.GetMime()) && !ShouldHaveAnimationBar(media);
}

bool IsDoNotShowAction(MediaViewerAction action) {
    return action == MEDIA_VIEWER_ACTION_DO_NOT_SHOW ||
           action == MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY;
}

bool IsZoomableAction(MediaViewerAction action) {
    return action != MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON && !IsDoNotShowAction(action);
}

wxSize CalculateCanvasMediaSize(const Media& media, wxSize canvas_size) {
    if (ShouldHaveAnimationBar(media)) canvas_size.y -= ANIMATED_SCANBAR_HEIGHT;
    if (media.GetMime() == APPLICATION_FLASH) canvas_size.DecBy(10);
    canvas_size.IncTo({80, 60});
    return canvas_size;
}

wxSize CalculateMediaSize(const Media& media, double zoom) {
    // A very thin picture keeps one pixel, so that it is still shown.
    const auto scale = [zoom](int length) {
        return length > 0 ? static_cast<int>(std::clamp(std::nearbyint(length * zoom), 1.0, 1e9)) : 0;
    };
    const auto [width, height] = media.GetResolution();
    return {scale(width), scale(height)};
}

wxSize CalculateMediaContainerSize(const Media& media, double zoom, MediaViewerAction action,
                                   wxSize thumbnail_dimensions) {
    if (IsDoNotShowAction(action)) throw TarvelException("This media should not be shown in the media viewer!");
    if (action != MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON) {
        return CalculateMediaSize(media, zoom) + wxSize(0, ShouldHaveAnimationBar(media) ? ANIMATED_SCANBAR_HEIGHT : 0);
    }
    wxSize size = OPEN_EXTERNALLY_BUTTON_SIZE;
    const auto [width, height] = media.GetResolution();
    if (Contains(MIMES_WITH_THUMBNAILS, media.GetMime()) && width > 0 && height > 0) {
        size.y += GetThumbnailResolution({width, height}, {thumbnail_dimensions.x, thumbnail_dimensions.y}).height;
    }
    return size;
}

CanvasZooms CalculateCanvasZooms(const Media& media, wxSize canvas_size, MediaViewerAction action,
                                 const ZoomRules& rules) {
    const auto [width, height] = media.GetResolution();
    if (!IsZoomableAction(action) || width <= 0 || height <= 0) return {};
    const wxSize room = CalculateCanvasMediaSize(media, canvas_size);
    const double canvas_zoom = std::min(static_cast<double>(room.x) / width, static_cast<double>(room.y) / height);

    MediaViewerScale scale = MEDIA_VIEWER_SCALE_100;
    if (width < room.x && height < room.y) scale = rules.scale_up;
    if (width > room.x || height > room.y) scale = rules.scale_down;
    if (scale == MEDIA_VIEWER_SCALE_100) return {1, canvas_zoom};
    return {scale == MEDIA_VIEWER_SCALE_MAX_REGULAR ? GetMaxRegularZoom(canvas_zoom, rules) : canvas_zoom, canvas_zoom};
}

std::optional<double> GetLargerZoom(double zoom, double canvas_zoom, const ZoomRules& rules) {
    std::vector<double> steps = GetSteps(zoom, rules);
    steps.push_back(canvas_zoom);
    std::erase_if(steps, [zoom](double step) { return !(step > zoom); });
    return steps.empty() ? std::nullopt : std::optional(std::ranges::min(steps));
}

std::optional<double> GetSmallerZoom(double zoom, double canvas_zoom, const ZoomRules& rules) {
    std::vector<double> steps = GetSteps(zoom, rules);
    steps.push_back(canvas_zoom);
    return GetLargestBelow(steps, zoom);
}

wxPoint GetCentredPosition(wxSize size, wxSize canvas_size) {
    return {(canvas_size.x - size.x) >> 1, (canvas_size.y - size.y) >> 1};  // the shift rounds negative values down
}

}  // namespace tarvel::client

#pragma once

#include <optional>
#include <vector>

#include "client/gui/widgets/inputs/RatingControls.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/lists/Media.h"

// The rating controls of a media viewer. They show the rating of what their canvas displays, and write each click to
// the database; they repaint when the change comes back from there. GUI thread only.

namespace tarvel::client {

// Connects a rating control to its canvas.
class CanvasRatingLink {
public:
    CanvasRatingLink(RatingControl* control, GUIContext& context, Bytes canvas_key);

    void SetDisplayMedia(const Bytes& canvas_key, const MediaPtr& media);  // ignores other canvases
    const MediaPtr& GetMedia() const { return media_; }
    void WriteRating(std::optional<double> rating);  // does nothing while no media is shown

private:
    void ProcessContentUpdates(const ServiceKeysToContentUpdates& updates);

    RatingControl* const control_;
    GUIContext& context_;
    const Bytes canvas_key_;
    MediaPtr media_;
    Hashes hashes_;
    WindowTasks tasks_;
};

class RatingLikeCanvas : public RatingLike {
public:
    RatingLikeCanvas(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, Bytes canvas_key);

    void SetDisplayMedia(const Bytes& canvas_key, const MediaPtr& media) { link_.SetDisplayMedia(canvas_key, media); }

private:
    RatingState GetState() const;
    void Draw(wxDC& dc) override;
    void EventLeftDown(wxMouseEvent& event) override;
    void EventRightDown(wxMouseEvent& event) override;

    CanvasRatingLink link_;
};

class RatingNumericalCanvas : public RatingNumerical {
public:
    RatingNumericalCanvas(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, Bytes canvas_key);

    void SetDisplayMedia(const Bytes& canvas_key, const MediaPtr& media) { link_.SetDisplayMedia(canvas_key, media); }

private:
    void Draw(wxDC& dc) override;
    void EventLeftDown(wxMouseEvent& event) override;
    void EventRightDown(wxMouseEvent&) override { link_.WriteRating(std::nullopt); }

    CanvasRatingLink link_;
};

}  // namespace tarvel::client

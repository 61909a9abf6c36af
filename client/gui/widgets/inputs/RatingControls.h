#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "client/core/display/Ratings.h"
#include "client/gui/widgets/controls/BufferedWindow.h"
#include "client/gui/widgets/windows/GUIContext.h"

// Small painted controls that show a rating and set it on a click. The dialog forms here only hold a value; see
// RatingCanvasControls.h for those of the media viewer. GUI thread only.

namespace tarvel::client {

class ServiceLocalRating;
class ServiceLocalRatingNumerical;

// The rating that a click on a row of stars of this size means: a click on the third star is three stars, and one on
// the left edge of the first is zero, if that is allowed. The last four pixels right and below do not count.
std::optional<double> GetRatingFromClick(wxPoint position, wxSize size, int num_stars, bool allow_zero);

// What all forms share. A double click counts as a second click.
class RatingControl : public BufferedWindow {
public:
    const ServiceKey& GetServiceKey() const { return service_key_; }

protected:
    RatingControl(wxWindow* parent, ServiceKey service_key, int width, Keys keys);

    // Calls back with -1 on the left arrow key and with 1 on the right one. For controls that take keys.
    void OnArrowKeys(std::function<void(int)> step);
    void DrawFocus(wxDC& dc);

    virtual void EventLeftDown(wxMouseEvent& event) = 0;
    virtual void EventRightDown(wxMouseEvent& event) = 0;

private:
    const ServiceKey service_key_;
};

// One shape. Like RatingNumerical, its constructor throws DataMissing for a service that is gone or of another kind.
class RatingLike : public RatingControl {
protected:
    RatingLike(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, Keys keys = Keys::NONE);

    const std::shared_ptr<const ServiceLocalRating> service_;
};

// A row of stars.
class RatingNumerical : public RatingControl {
protected:
    RatingNumerical(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, Keys keys = Keys::NONE);

    std::optional<double> GetRatingFromClickEvent(const wxMouseEvent& event) const;

    const std::shared_ptr<const ServiceLocalRatingNumerical> service_;
};

// A left click or Space likes, a right click dislikes, and the same again takes that back. The arrow keys lead from
// dislike over no rating to like.
class RatingLikeDialog : public RatingLike {
public:
    RatingLikeDialog(wxWindow* parent, GUIContext& context, const ServiceKey& service_key);

    RatingState GetRatingState() const { return state_; }
    void SetRatingState(RatingState state);

private:
    void Draw(wxDC& dc) override;
    void EventLeftDown(wxMouseEvent&) override { Toggle(RATING_STATE_LIKE); }
    void EventRightDown(wxMouseEvent&) override { Toggle(RATING_STATE_DISLIKE); }
    void Toggle(RatingState state) { SetRatingState(state_ == state ? RATING_STATE_NULL : state); }

    RatingState state_ = RATING_STATE_NULL;
};

// A left click sets a rating. A right click sets the state to NULL and keeps the value. The arrow keys lead from no
// rating over the lowest to the highest.
class RatingNumericalDialog : public RatingNumerical {
public:
    RatingNumericalDialog(wxWindow* parent, GUIContext& context, const ServiceKey& service_key);

    RatingState GetRatingState() const { return state_; }
    void SetRatingState(RatingState state);
    std::optional<double> GetRating() const { return rating_; }
    void SetRating(double rating);  // the state becomes SET

private:
    void Draw(wxDC& dc) override;
    void EventLeftDown(wxMouseEvent& event) override;
    void EventRightDown(wxMouseEvent&) override { SetRatingState(RATING_STATE_NULL); }
    void Step(int step);

    RatingState state_ = RATING_STATE_NULL;
    std::optional<double> rating_;
};

}  // namespace tarvel::client

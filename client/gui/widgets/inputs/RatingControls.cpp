#include "client/gui/widgets/inputs/RatingControls.h"

#include <cmath>

#include "client/gui/widgets/inputs/RatingDrawing.h"

namespace tarvel::client {

namespace {

constexpr int SHAPE_SIZE = 16;

template <class ServicePointer>
ServicePointer Require(ServicePointer service) {
    if (!service) throw DataMissing("That rating service no longer exists!");
    return service;
}

}  // namespace

std::optional<double> GetRatingFromClick(wxPoint position, wxSize size, int num_stars, bool allow_zero) {
    const wxSize active = size - wxSize(4, 4);
    if (position.x < 0 || position.y < 0 || position.x > active.x || position.y > active.y) return std::nullopt;
    const double reach = static_cast<double>(position.x - 2) / active.x * num_stars;
    const int stars = allow_zero ? static_cast<int>(std::nearbyint(reach)) : static_cast<int>(reach) + 1;
    return GetRatingFromStars(stars, num_stars, allow_zero);
}

RatingControl::RatingControl(wxWindow* parent, ServiceKey service_key, int width)
    : BufferedWindow(parent, {width, SHAPE_SIZE}), service_key_(std::move(service_key)) {
    for (const auto& type : {wxEVT_LEFT_DOWN, wxEVT_LEFT_DCLICK}) Bind(type, &RatingControl::EventLeftDown, this);
    for (const auto& type : {wxEVT_RIGHT_DOWN, wxEVT_RIGHT_DCLICK}) Bind(type, &RatingControl::EventRightDown, this);
}

RatingLike::RatingLike(wxWindow* parent, GUIContext& context, const ServiceKey& service_key)
    : RatingControl(parent, service_key, SHAPE_SIZE),
      service_(Require(FindRatingService(context.services(), service_key))) {}

RatingNumerical::RatingNumerical(wxWindow* parent, GUIContext& context, const ServiceKey& service_key)
    : RatingControl(parent, service_key, SHAPE_SIZE),
      service_(Require(FindNumericalRatingService(context.services(), service_key))) {
    SetInitialSize({GetNumericalWidth(service_->GetNumStars()), SHAPE_SIZE});
}

// A sizer may have stretched the window, so the size is that of the drawing.
std::optional<double> RatingNumerical::GetRatingFromClickEvent(const wxMouseEvent& event) const {
    const int num_stars = service_->GetNumStars();
    return GetRatingFromClick(event.GetPosition(), {GetNumericalWidth(num_stars), SHAPE_SIZE}, num_stars,
                              service_->AllowZero());
}

void RatingLikeDialog::SetRatingState(RatingState state) {
    state_ = state;
    SetDirty();
}

void RatingLikeDialog::Draw(wxDC& dc) {
    DrawLike(dc, 0, 0, *service_, state_);
}

void RatingNumericalDialog::SetRatingState(RatingState state) {
    state_ = state;
    SetDirty();
}

void RatingNumericalDialog::SetRating(double rating) {
    rating_ = rating;
    SetRatingState(RATING_STATE_SET);
}

void RatingNumericalDialog::Draw(wxDC& dc) {
    DrawNumerical(dc, 0, 0, *service_, state_, rating_);
}

void RatingNumericalDialog::EventLeftDown(wxMouseEvent& event) {
    if (const auto rating = GetRatingFromClickEvent(event)) SetRating(*rating);
}

}  // namespace tarvel::client

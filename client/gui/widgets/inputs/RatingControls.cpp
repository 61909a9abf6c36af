#include "client/gui/widgets/inputs/RatingControls.h"

#include <algorithm>
#include <array>

#include <wx/settings.h>

#include "client/gui/widgets/inputs/RatingDrawing.h"

namespace tarvel::client {

namespace {

constexpr int SHAPE_SIZE = 16;
constexpr double ZERO_REACH = 0.25;  // of the first star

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
    const int stars = allow_zero && reach < ZERO_REACH ? 0 : static_cast<int>(reach) + 1;
    return GetRatingFromStars(stars, num_stars, allow_zero);
}

RatingControl::RatingControl(wxWindow* parent, ServiceKey service_key, int width, Keys keys)
    : BufferedWindow(parent, {width, SHAPE_SIZE}, keys), service_key_(std::move(service_key)) {
    for (const auto& type : {wxEVT_LEFT_DOWN, wxEVT_LEFT_DCLICK}) Bind(type, &RatingControl::EventLeftDown, this);
    for (const auto& type : {wxEVT_RIGHT_DOWN, wxEVT_RIGHT_DCLICK}) Bind(type, &RatingControl::EventRightDown, this);
}

void RatingControl::OnArrowKeys(std::function<void(int)> step) {
    for (const auto& type : {wxEVT_SET_FOCUS, wxEVT_KILL_FOCUS}) {
        Bind(type, [this](wxFocusEvent& event) {
            event.Skip();
            SetDirty();
        });
    }
    Bind(wxEVT_KEY_DOWN, [step = std::move(step)](wxKeyEvent& event) {
        const int key = event.GetKeyCode();
        const bool is_left = key == WXK_LEFT || key == WXK_NUMPAD_LEFT;
        if (!is_left && key != WXK_RIGHT && key != WXK_NUMPAD_RIGHT) return event.Skip();
        step(is_left ? -1 : 1);
    });
}

void RatingControl::DrawFocus(wxDC& dc) {
    if (!HasFocus()) return;
    dc.SetPen(wxSystemSettings::GetColour(wxSYS_COLOUR_HIGHLIGHT));
    dc.SetBrush(*wxTRANSPARENT_BRUSH);
    dc.DrawRectangle(GetClientRect());
}

RatingLike::RatingLike(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, Keys keys)
    : RatingControl(parent, service_key, SHAPE_SIZE, keys),
      service_(Require(FindRatingService(context.services(), service_key))) {}

RatingNumerical::RatingNumerical(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, Keys keys)
    : RatingControl(parent, service_key, SHAPE_SIZE, keys),
      service_(Require(FindNumericalRatingService(context.services(), service_key))) {
    SetInitialSize({GetNumericalWidth(service_->GetNumStars()), SHAPE_SIZE});
}

// A sizer may have stretched the window, so the size is that of the drawing.
std::optional<double> RatingNumerical::GetRatingFromClickEvent(const wxMouseEvent& event) const {
    const int num_stars = service_->GetNumStars();
    return GetRatingFromClick(event.GetPosition(), {GetNumericalWidth(num_stars), SHAPE_SIZE}, num_stars,
                              service_->AllowZero());
}

RatingLikeDialog::RatingLikeDialog(wxWindow* parent, GUIContext& context, const ServiceKey& service_key)
    : RatingLike(parent, context, service_key, Keys::TAKEN) {
    OnArrowKeys([this](int step) {
        constexpr std::array STATES = {RATING_STATE_DISLIKE, RATING_STATE_NULL, RATING_STATE_LIKE};
        const int place = state_ == RATING_STATE_DISLIKE ? 0 : state_ == RATING_STATE_LIKE ? 2 : 1;
        SetRatingState(STATES[std::clamp(place + step, 0, 2)]);
    });
    Bind(wxEVT_KEY_DOWN,
         [this](wxKeyEvent& event) { event.GetKeyCode() == WXK_SPACE ? Toggle(RATING_STATE_LIKE) : event.Skip(); });
}

void RatingLikeDialog::SetRatingState(RatingState state) {
    state_ = state;
    SetDirty();
}

void RatingLikeDialog::Draw(wxDC& dc) {
    DrawLike(dc, 0, 0, *service_, state_);
    DrawFocus(dc);
}

RatingNumericalDialog::RatingNumericalDialog(wxWindow* parent, GUIContext& context, const ServiceKey& service_key)
    : RatingNumerical(parent, context, service_key, Keys::TAKEN) {
    OnArrowKeys(std::bind_front(&RatingNumericalDialog::Step, this));
}

void RatingNumericalDialog::Step(int step) {
    const int num_stars = service_->GetNumStars();
    const bool allow_zero = service_->AllowZero();
    const int none = allow_zero ? -1 : 0;
    const int stars = state_ == RATING_STATE_SET ? GetNumStarsOn(*rating_, num_stars, allow_zero) : none;
    const int next = std::clamp(stars + step, none, num_stars);
    if (next == none) return SetRatingState(RATING_STATE_NULL);
    SetRating(GetRatingFromStars(next, num_stars, allow_zero));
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
    DrawFocus(dc);
}

void RatingNumericalDialog::EventLeftDown(wxMouseEvent& event) {
    if (const auto rating = GetRatingFromClickEvent(event)) SetRating(*rating);
}

}  // namespace tarvel::client

#include "client/gui/widgets/inputs/RatingCanvasControls.h"

#include <algorithm>

#include "client/core/Topics.h"
#include "client/gui/widgets/inputs/RatingDrawing.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/CanvasTopics.h"

namespace tarvel::client {

CanvasRatingLink::CanvasRatingLink(RatingControl* control, GUIContext& context, Bytes canvas_key)
    : control_(control), context_(context), canvas_key_(std::move(canvas_key)), tasks_(control) {
    tasks_.Subscribe(topic::canvas_new_display_media,
                     [this](const Bytes& key, const MediaPtr& media) { SetDisplayMedia(key, media); });
    tasks_.Subscribe(topic::content_updates_gui,
                     [this](const ContentUpdatesPtr& updates) { ProcessContentUpdates(*updates); });
}

void CanvasRatingLink::SetDisplayMedia(const Bytes& canvas_key, const MediaPtr& media) {
    if (canvas_key != canvas_key_) return;
    media_ = media;
    hashes_.clear();
    if (media_) {
        for (const Hash& hash : media_->GetHashes()) hashes_.insert(hash);
    }
    control_->SetDirty();
}

void CanvasRatingLink::WriteRating(std::optional<double> rating) {
    if (!media_) return;
    const ContentUpdate update(CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, hashes_});
    context_.WriteContentUpdates({{control_->GetServiceKey(), {update}}});
}

void CanvasRatingLink::ProcessContentUpdates(const ServiceKeysToContentUpdates& updates) {
    const auto own = updates.find(control_->GetServiceKey());
    if (own == updates.end()) return;
    for (const ContentUpdate& update : own->second) {
        const auto* row = std::get_if<RatingRow>(&update.GetRow());
        const auto is_in_row = [row](const Hash& hash) { return row->hashes.contains(hash); };
        if (!row || std::ranges::any_of(hashes_, is_in_row)) return control_->SetDirty();
    }
}

RatingLikeCanvas::RatingLikeCanvas(wxWindow* parent, GUIContext& context, const ServiceKey& service_key,
                                   Bytes canvas_key)
    : RatingLike(parent, context, service_key), link_(this, context, std::move(canvas_key)) {
    SetToolTipText(this, service_->GetName());
}

RatingState RatingLikeCanvas::GetState() const {
    return link_.GetMedia() ? GetLikeStateFromMedia({link_.GetMedia()}, GetServiceKey()) : RATING_STATE_NULL;
}

void RatingLikeCanvas::Draw(wxDC& dc) {
    if (link_.GetMedia()) DrawLike(dc, 0, 0, *service_, GetState());
}

void RatingLikeCanvas::EventLeftDown(wxMouseEvent&) {
    link_.WriteRating(GetState() == RATING_STATE_LIKE ? std::nullopt : std::optional(1.0));
}

void RatingLikeCanvas::EventRightDown(wxMouseEvent&) {
    link_.WriteRating(GetState() == RATING_STATE_DISLIKE ? std::nullopt : std::optional(0.0));
}

RatingNumericalCanvas::RatingNumericalCanvas(wxWindow* parent, GUIContext& context, const ServiceKey& service_key,
                                             Bytes canvas_key)
    : RatingNumerical(parent, context, service_key), link_(this, context, std::move(canvas_key)) {
    SetToolTipText(this, service_->GetName());
}

void RatingNumericalCanvas::Draw(wxDC& dc) {
    if (!link_.GetMedia()) return;
    const auto [state, rating] = GetNumericalStateFromMedia({link_.GetMedia()}, GetServiceKey());
    DrawNumerical(dc, 0, 0, *service_, state, rating);
}

void RatingNumericalCanvas::EventLeftDown(wxMouseEvent& event) {
    if (const auto rating = GetRatingFromClickEvent(event)) link_.WriteRating(rating);
}

}  // namespace tarvel::client

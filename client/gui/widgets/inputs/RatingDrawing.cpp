#include "client/gui/widgets/inputs/RatingDrawing.h"

#include <algorithm>

#include <wx/dc.h>

#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/toolkit/Colours.h"

namespace tarvel::client {

namespace {

constexpr int STAR_STEP = 12;

void DrawShape(wxDC& dc, int x, int y, RatingShape shape, const PenAndBrush& colours) {
    const wxDCPenChanger pen(dc, wxPen(ToWx(colours.pen)));
    const wxDCBrushChanger brush(dc, wxBrush(ToWx(colours.brush)));
    switch (shape) {
        case RATING_SHAPE_CIRCLE:
            return dc.DrawCircle(x + 7, y + 7, 6);
        case RATING_SHAPE_SQUARE:
            return dc.DrawRectangle(x + 2, y + 2, 12, 12);
        case RATING_SHAPE_STAR: {
            std::vector<wxPoint> points;
            for (const auto& [point_x, point_y] : STAR_COORDS) points.emplace_back(point_x, point_y);
            return dc.DrawPolygon(static_cast<int>(points.size()), points.data(), x + 1, y + 1);
        }
    }
}

FileRatings GetRatings(const std::vector<MediaPtr>& media, const ServiceKey& service_key) {
    FileRatings ratings;
    for (const MediaSingletonPtr& file : FlattenMedia(media))
        ratings.push_back(file->GetRatingsManager()->GetRating(service_key));
    return ratings;
}

}  // namespace

std::shared_ptr<const ServiceLocalRating> FindRatingService(const ServicesManager& services, const ServiceKey& key) {
    try {
        return std::dynamic_pointer_cast<const ServiceLocalRating>(services.GetService(key));
    } catch (const DataMissing&) {
        return nullptr;
    }
}

std::shared_ptr<const ServiceLocalRatingNumerical> FindNumericalRatingService(const ServicesManager& services,
                                                                              const ServiceKey& key) {
    return std::dynamic_pointer_cast<const ServiceLocalRatingNumerical>(FindRatingService(services, key));
}

std::vector<PenAndBrush> GetStars(const ServiceLocalRatingNumerical& service, RatingState state,
                                  std::optional<double> rating) {
    const int num_stars = service.GetNumStars();
    if (state == RATING_STATE_MIXED) return std::vector(num_stars, service.GetColour(RATING_STATE_MIXED));
    if (state == RATING_STATE_NULL || !rating) return std::vector(num_stars, service.GetColour(RATING_STATE_NULL));

    std::vector stars(num_stars, service.GetColour(RATING_STATE_DISLIKE));
    const int num_on = std::clamp(GetNumStarsOn(*rating, num_stars, service.AllowZero()), 0, num_stars);
    std::fill_n(stars.begin(), num_on, service.GetColour(RATING_STATE_LIKE));
    return stars;
}

void DrawLike(wxDC& dc, int x, int y, const ServiceLocalRating& service, RatingState state) {
    DrawShape(dc, x, y, service.GetShape(), service.GetColour(state));
}

void DrawNumerical(wxDC& dc, int x, int y, const ServiceLocalRatingNumerical& service, RatingState state,
                   std::optional<double> rating) {
    for (const PenAndBrush& colours : GetStars(service, state, rating)) {
        DrawShape(dc, x, y, service.GetShape(), colours);
        x += STAR_STEP;
    }
}

RatingState GetLikeStateFromMedia(const std::vector<MediaPtr>& media, const ServiceKey& service_key) {
    return GetLikeStateFromRatings(GetRatings(media, service_key));
}

std::pair<RatingState, std::optional<double>> GetNumericalStateFromMedia(const std::vector<MediaPtr>& media,
                                                                         const ServiceKey& service_key) {
    return GetNumericalStateFromRatings(GetRatings(media, service_key));
}

}  // namespace tarvel::client

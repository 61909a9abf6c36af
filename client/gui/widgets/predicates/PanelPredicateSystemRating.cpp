#include "client/gui/widgets/predicates/PanelPredicateSystemRating.h"

#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/RatingControls.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

using enum Comparison;

PanelPredicateSystemRating::PanelPredicateSystemRating(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_RATING) {
    auto* grid = new wxFlexGridSizer(5, 4, 12);
    grid->AddGrowableCol(0);
    auto add = [grid](wxWindow* window) { grid->Add(window, wxSizerFlags().CenterVertical()); };
    auto start_row = [&](const KnownService& service) {
        add(MakeLabel(service.name));
        ServiceRow row{service.key, new CheckBox(this, "rated"), new CheckBox(this, "not rated")};
        add(row.rated);
        add(row.not_rated);
        return row;
    };

    for (const KnownService& service : context.services().GetKnownServices({LOCAL_RATING_LIKE})) {
        ServiceRow& row = like_rows_.emplace_back(start_row(service));
        row.like = new RatingLikeDialog(this, context, service.key);
        grid->AddSpacer(0);
        add(row.like);
    }
    for (const KnownService& service : context.services().GetKnownServices({LOCAL_RATING_NUMERICAL})) {
        ServiceRow& row = numerical_rows_.emplace_back(start_row(service));
        row.sign = MakeOperatorBox(EQUAL, {MORE, LESS, EQUAL, ABOUT});
        row.numerical = new RatingNumericalDialog(this, context, service.key);
        add(row.sign);
        add(row.numerical);
    }
    SetSizer(Row({Grow(grid)}));
}

Predicates PanelPredicateSystemRating::GetPredicates() const {
    Predicates predicates;
    auto add = [&predicates](RatingTest test) {
        predicates.emplace_back(PREDICATE_TYPE_SYSTEM_RATING, std::move(test));
    };
    auto add_check_boxes = [&add](const std::vector<ServiceRow>& rows) {
        for (const ServiceRow& row : rows) {
            if (row.rated->GetValue()) add({EQUAL, "rated", row.service_key});
            if (row.not_rated->GetValue()) add({EQUAL, "not rated", row.service_key});
        }
    };

    add_check_boxes(like_rows_);
    for (const ServiceRow& row : like_rows_) {
        const RatingState state = row.like->GetRatingState();
        if (state == RATING_STATE_LIKE) add({EQUAL, 1.0, row.service_key});
        if (state == RATING_STATE_DISLIKE) add({EQUAL, 0.0, row.service_key});
    }
    add_check_boxes(numerical_rows_);
    for (const ServiceRow& row : numerical_rows_) {
        if (row.numerical->GetRatingState() == RATING_STATE_SET)
            add({row.sign->GetValue(), row.numerical->GetRating().value(), row.service_key});
    }
    return predicates;
}

PredicateValue PanelPredicateSystemRating::GetInfo() const {
    const Predicates predicates = GetPredicates();
    return predicates.empty() ? PredicateValue() : predicates.front().GetValue();
}

}  // namespace tarvel::client

#pragma once

#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

namespace tarvel::client {

class CheckBox;
class RatingLikeDialog;
class RatingNumericalDialog;

// The value panel of "system:rating": a row for each local rating service. Everything that is set makes a predicate.
class PanelPredicateSystemRating : public PanelPredicateSystem {
public:
    PanelPredicateSystemRating(wxWindow* parent, GUIContext& context);

    Predicates GetPredicates() const override;
    PredicateValue GetInfo() const override;  // of the first predicate; empty when nothing is set

private:
    struct ServiceRow {
        ServiceKey service_key;
        CheckBox* rated;
        CheckBox* not_rated;
        RatingLikeDialog* like = nullptr;
        OperatorBox* sign = nullptr;
        RatingNumericalDialog* numerical = nullptr;
    };

    std::vector<ServiceRow> like_rows_, numerical_rows_;
};

}  // namespace tarvel::client

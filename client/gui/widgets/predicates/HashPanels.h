#pragma once

#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

// The value panels of the system predicates that take a list of hashes.

namespace tarvel::client {

class TextCtrl;

class PanelPredicateSystemHash : public PanelPredicateSystem {
public:
    PanelPredicateSystemHash(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    TextCtrl* hashes_;
    BetterRadioBox<std::string>* hash_type_;
};

class PanelPredicateSystemSimilarTo : public PanelPredicateSystem {
public:
    PanelPredicateSystemSimilarTo(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    TextCtrl* hashes_;
    SpinCtrl* max_hamming_;
};

}  // namespace tarvel::client

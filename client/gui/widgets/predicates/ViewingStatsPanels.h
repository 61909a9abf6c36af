#pragma once

#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

// The value panels of "system:file viewing statistics".

namespace tarvel::client {

class CheckBox;
class TimeDeltaCtrl;

// Where the files were viewed, an operator, and a control for the amount.
class PanelPredicateSystemFileViewingStats : public PanelPredicateSystem {
protected:
    PanelPredicateSystemFileViewingStats(wxWindow* parent, std::string view_type);  // "views" or "viewtime"
    void SetAmountControl(wxWindow* control);
    ViewingStatsTest MakeTest(double amount) const;

private:
    const std::string view_type_;
    CheckBox* media_;
    CheckBox* preview_;
    OperatorBox* sign_;
};

class PanelPredicateSystemFileViewingStatsViews : public PanelPredicateSystemFileViewingStats {
public:
    PanelPredicateSystemFileViewingStatsViews(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    SpinCtrl* views_;
};

class PanelPredicateSystemFileViewingStatsViewtime : public PanelPredicateSystemFileViewingStats {
public:
    PanelPredicateSystemFileViewingStatsViewtime(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    TimeDeltaCtrl* viewtime_;
};

}  // namespace tarvel::client

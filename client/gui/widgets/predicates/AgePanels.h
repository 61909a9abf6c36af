#pragma once

#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

class wxCalendarCtrlBase;

// The value panels of "system:time imported": how long ago, or a date in local time.

namespace tarvel::client {

class PanelPredicateSystemAgeDelta : public PanelPredicateSystem {
public:
    PanelPredicateSystemAgeDelta(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    OperatorBox* sign_;
    SpinCtrl* years_;
    SpinCtrl* months_;
    SpinCtrl* days_;
    SpinCtrl* hours_;
};

class PanelPredicateSystemAgeDate : public PanelPredicateSystem {
public:
    PanelPredicateSystemAgeDate(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    OperatorBox* sign_;
    wxCalendarCtrlBase* date_;
};

}  // namespace tarvel::client

#include "client/gui/widgets/predicates/AgePanels.h"

#include <wx/calctrl.h>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

using enum Comparison;

PanelPredicateSystemAgeDelta::PanelPredicateSystemAgeDelta(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_AGE) {
    auto age = GetDefaults(context).age;
    if (std::get<1>(age) != "delta") age = Defaults().age;
    const auto [years, months, days, hours] = std::get<2>(age);
    sign_ = MakeOperatorBox(FindComparison(std::get<0>(age)), {LESS, ABOUT, MORE});
    years_ = new SpinCtrl(this, 0, 30, years);
    months_ = new SpinCtrl(this, 0, 60, months);
    days_ = new SpinCtrl(this, 0, 90, days);
    hours_ = new SpinCtrl(this, 0, 24, hours);
    SetRow("system:time imported", {sign_, years_, MakeLabel("years"), Gap(4), months_, MakeLabel("months"), Gap(4)},
           days_, {days_, MakeLabel("days"), Gap(4), hours_, MakeLabel("hours")});
}

PredicateValue PanelPredicateSystemAgeDelta::GetInfo() const {
    return AgeTest{sign_->GetValue(), years_->GetValue(), months_->GetValue(), days_->GetValue(), hours_->GetValue()};
}

void PanelPredicateSystemAgeDelta::WriteDefaults(Defaults& defaults) const {
    const auto age = std::get<AgeTest>(GetInfo());
    defaults.age = {comparison_string_lookup[age.op], "delta", {age.years, age.months, age.days, age.hours}};
}

PanelPredicateSystemAgeDate::PanelPredicateSystemAgeDate(wxWindow* parent, GUIContext&)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_AGE) {
    sign_ = MakeOperatorBox(MORE);
    date_ = new wxCalendarCtrl(this, wxID_ANY, wxDateTime::Today() - wxDateSpan::Week());
    SetRow("system:time imported", {sign_, date_}, date_);
}

PredicateValue PanelPredicateSystemAgeDate::GetInfo() const {
    const wxDateTime date = date_->GetDate();
    return DateTest{sign_->GetValue(), date.GetYear(), date.GetMonth() - wxDateTime::Jan + 1, date.GetDay()};
}

}  // namespace tarvel::client

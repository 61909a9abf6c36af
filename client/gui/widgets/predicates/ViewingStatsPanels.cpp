#include "client/gui/widgets/predicates/ViewingStatsPanels.h"

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/TimeControls.h"

namespace tarvel::client {

PanelPredicateSystemFileViewingStats::PanelPredicateSystemFileViewingStats(wxWindow* parent, std::string view_type)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS),
      view_type_(std::move(view_type)),
      media_(new CheckBox(this, "media " + view_type_, true)),
      preview_(new CheckBox(this, "preview " + view_type_, false)),
      sign_(MakeOperatorBox(Comparison::MORE)) {
    SetMinSizeInCharacters(preview_, 17);
}

void PanelPredicateSystemFileViewingStats::SetAmountControl(wxWindow* control) {
    SetRow("system:", {Column({media_, preview_}), sign_, control}, control);
}

ViewingStatsTest PanelPredicateSystemFileViewingStats::MakeTest(double amount) const {
    std::vector<std::string> locations;
    if (media_->GetValue() || !preview_->GetValue()) locations.emplace_back("media");
    if (preview_->GetValue()) locations.emplace_back("preview");
    return {view_type_, std::move(locations), sign_->GetValue(), amount};
}

PanelPredicateSystemFileViewingStatsViews::PanelPredicateSystemFileViewingStatsViews(wxWindow* parent, GUIContext&)
    : PanelPredicateSystemFileViewingStats(parent, "views"), views_(new SpinCtrl(this, 0, 1000000, 10)) {
    SetAmountControl(views_);
}

PredicateValue PanelPredicateSystemFileViewingStatsViews::GetInfo() const {
    return MakeTest(views_->GetValue());
}

PanelPredicateSystemFileViewingStatsViewtime::PanelPredicateSystemFileViewingStatsViewtime(wxWindow* parent,
                                                                                           GUIContext&)
    : PanelPredicateSystemFileViewingStats(parent, "viewtime") {
    viewtime_ = new TimeDeltaCtrl(this, {.min = 0, .days = true, .hours = true, .minutes = true, .seconds = true});
    viewtime_->SetValue(600);
    SetAmountControl(viewtime_);
}

PredicateValue PanelPredicateSystemFileViewingStatsViewtime::GetInfo() const {
    return MakeTest(static_cast<double>(viewtime_->GetSeconds()));
}

}  // namespace tarvel::client

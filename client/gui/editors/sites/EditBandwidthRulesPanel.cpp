#include "client/gui/editors/sites/EditBandwidthRulesPanel.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BandwidthRulesCtrl.h"

namespace tarvel::client {

EditBandwidthRulesPanel::EditBandwidthRulesPanel(wxWindow* parent, const BandwidthRules& rules,
                                                 std::string_view summary)
    : EditPanel(parent) {
    wxWindow* summary_text = summary.empty() ? nullptr : WrappedText(this, summary, 400);
    rules_ = new BandwidthRulesCtrl(this, rules);
    SetSizer(Column({summary_text, Grow(rules_)}));
}

std::shared_ptr<BandwidthRules> EditBandwidthRulesPanel::GetValue() {
    return rules_->GetValue();
}

}  // namespace tarvel::client

#pragma once

#include "client/gui/widgets/windows/Panels.h"
#include "foundation/network/bandwidth/BandwidthRules.h"

namespace tarvel::client {

class BandwidthRulesCtrl;

// Edits a set of bandwidth rules, below a summary of what they apply to.
class EditBandwidthRulesPanel : public EditPanel<std::shared_ptr<BandwidthRules>> {
public:
    EditBandwidthRulesPanel(wxWindow* parent, const BandwidthRules& rules, std::string_view summary = {});

    Value GetValue() override;

private:
    BandwidthRulesCtrl* rules_;
};

}  // namespace tarvel::client

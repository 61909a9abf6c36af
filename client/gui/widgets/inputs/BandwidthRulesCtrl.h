#pragma once

#include <memory>

#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "foundation/network/bandwidth/BandwidthRules.h"

namespace tarvel::client {

// A box in which the user edits a list of bandwidth rules. GUI thread only.
class BandwidthRulesCtrl : public StaticBox {
public:
    BandwidthRulesCtrl(wxWindow* parent, const BandwidthRules& rules);

    std::shared_ptr<BandwidthRules> GetValue() const;

private:
    std::optional<BandwidthRule> EditRule(const BandwidthRule& rule);
    void AddRule();

    BetterListCtrl<BandwidthRule>* list_;
};

}  // namespace tarvel::client

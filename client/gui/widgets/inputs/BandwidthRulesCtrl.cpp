#include "client/gui/widgets/inputs/BandwidthRulesCtrl.h"

#include <fmt/format.h>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BytesControls.h"
#include "client/gui/widgets/inputs/TimeControls.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

ListRow GetRuleRow(const BandwidthRule& rule) {
    std::string max_allowed = rule.bandwidth_type == BANDWIDTH_TYPE_DATA
                                  ? ToHumanBytes(rule.max_allowed)
                                  : fmt::format("{} requests", ToHumanInt(rule.max_allowed));
    return {{std::move(max_allowed), rule.max_allowed},
            {TimeDeltaToPrettyTimeDelta(rule.time_delta), rule.time_delta.value_or(-1)}};
}

class EditBandwidthRulePanel : public EditPanel<BandwidthRule> {
public:
    EditBandwidthRulePanel(wxWindow* parent, const BandwidthRule& rule) : EditPanel(parent) {
        const bool is_data = rule.bandwidth_type == BANDWIDTH_TYPE_DATA;
        bytes_ = is_data ? new BytesControl(this, rule.max_allowed) : new BytesControl(this);
        const int64_t requests = is_data ? 1 : rule.max_allowed;
        requests_ = new SpinCtrl(this, 1, 1048576, requests);
        type_ = new BetterChoice<BandwidthType>(
            this, {{"data", BANDWIDTH_TYPE_DATA}, {"requests", BANDWIDTH_TYPE_REQUESTS}}, rule.bandwidth_type);
        type_->OnChange([this] { ChangeType(); });
        auto* every = new BetterStaticText(this, " every ");
        period_ = new TimeDeltaButton(
            this, {.days = true, .hours = true, .minutes = true, .seconds = true, .monthly_allowed = true},
            rule.time_delta);
        SetMinSizeInCharacters(period_, 22);

        SetSizer(Column({Row({bytes_, requests_, type_, every, period_})}));
        ShowInputOfType();
        OKOnEnterInNumbers();
    }

    BandwidthRule GetValue() override {
        return {type_->GetValue(), period_->GetValue(), IsData() ? bytes_->GetValue() : requests_->GetValue()};
    }

private:
    bool IsData() const { return type_->GetValue() == BANDWIDTH_TYPE_DATA; }

    // The number stays, as it does when its unit changes: it may have been entered before the type was chosen.
    void ChangeType() {
        const auto [number, unit] = bytes_->GetSeparatedValue();
        if (!IsData()) {
            requests_->SetValue(static_cast<int>(number));
        } else if (requests_->GetValue() != number) {
            bytes_->SetSeparatedValue(requests_->GetValue(), unit);
        }
        ShowInputOfType();
    }

    void ShowInputOfType() {
        bytes_->Show(IsData());
        requests_->Show(!IsData());
        Layout();
        PostSizeChangedEvent(this);
    }

    BytesControl* bytes_;
    SpinCtrl* requests_;
    BetterChoice<BandwidthType>* type_;
    TimeDeltaButton* period_;
};

}  // namespace

BandwidthRulesCtrl::BandwidthRulesCtrl(wxWindow* parent, const BandwidthRules& rules)
    : StaticBox(parent, "bandwidth rules") {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<BandwidthRule>(list_layout::bandwidth_rules, GetRuleRow);
    list_->UseSimpleDelete();
    list_->SetData(rules.GetRules());
    panel->AddButton("add", [this] { AddRule(); });
    panel->AddEditButton([this] { list_->EditSelected([this](const BandwidthRule& rule) { return EditRule(rule); }); });
    panel->AddDeleteButton();
    Add(Grow(panel));
}

std::shared_ptr<BandwidthRules> BandwidthRulesCtrl::GetValue() const {
    const std::vector<BandwidthRule> rules = list_->GetData();
    return std::make_shared<BandwidthRules>(std::set<BandwidthRule>(rules.begin(), rules.end()));
}

std::optional<BandwidthRule> BandwidthRulesCtrl::EditRule(const BandwidthRule& rule) {
    return EditInDialog<EditBandwidthRulePanel>(this, "edit rule", rule);
}

void BandwidthRulesCtrl::AddRule() {
    if (const auto rule = EditRule({BANDWIDTH_TYPE_DATA, std::nullopt, 100 << 20})) {
        list_->AddData(*rule);
        list_->Sort();
    }
}

}  // namespace tarvel::client

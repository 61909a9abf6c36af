#include "client/gui/manage/network/ReviewNetworkContextBandwidthPanel.h"

#include <fmt/format.h>

#include "client/gui/editors/sites/EditBandwidthRulesPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BarChartBandwidthHistory.h"
#include "client/gui/widgets/inputs/TimeControls.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

ReviewNetworkContextBandwidthPanel::ReviewNetworkContextBandwidthPanel(wxWindow* parent, GUIContext& context,
                                                                       NetworkContext network_context)
    : ReviewPanel(parent), manager_(context.bandwidth_manager()), network_context_(std::move(network_context)) {
    auto* description = new StaticBox(this, "description");
    description->Add(
        {WrappedText(description, network_context_.ToString(), 500),
         WrappedText(description, network_context_type_description_lookup[network_context_.context_type], 500)});
    SetSizer(Column({description, Grow(MakeUsageBox()), MakeRulesBox()}));

    ShowUsage();
    ShowRules();
    tasks_.CallRepeating(0.5, 1, "refresh bandwidth usage", [this] { ShowUsage(); });
    tasks_.CallRepeating(0.5, 5, "refresh bandwidth rules", [this] { ShowRules(); });
}

wxWindow* ReviewNetworkContextBandwidthPanel::MakeUsageBox() {
    auto* box = new StaticBox(this, "usage");
    speed_ = new BetterStaticText(box);
    usage_type_ =
        new BetterChoice<BandwidthType>(box, {{"data", BANDWIDTH_TYPE_DATA}, {"requests", BANDWIDTH_TYPE_REQUESTS}});
    usage_type_->OnChange([this] { ShowUsage(); });
    usage_period_ = new TimeDeltaButton(box, {.days = true, .hours = true, .minutes = true, .seconds = true}, 86400);
    usage_period_->OnChange([this] { ShowUsage(); });
    usage_ = new BetterStaticText(box);
    box->Add({speed_, Row({usage_type_, new BetterStaticText(box, " in the past "), usage_period_, usage_})});

    if (auto history = manager_.GetTracker(network_context_)->GetMonthlyDataUsage(); !history.empty()) {
        box->Add(Grow(new BarChartBandwidthHistory(box, std::move(history))));
    } else {
        box->Add(new BetterStaticText(box, "No usage yet, so no usage history to show."));
    }
    return box;
}

wxWindow* ReviewNetworkContextBandwidthPanel::MakeRulesBox() {
    rules_box_ = new StaticBox(this, "rules");
    rules_status_ = new BetterStaticText(rules_box_);
    gauge_column_ = Column();
    edit_rules_ = new BetterButton(rules_box_, "edit rules", [this] { EditRules(); });
    use_default_rules_ = new BetterButton(rules_box_, "use default rules", [this] { UseDefaultRules(); });
    rules_box_->Add({rules_status_, gauge_column_, ButtonRow({edit_rules_, use_default_rules_})});
    return rules_box_;
}

void ReviewNetworkContextBandwidthPanel::ShowUsage() {
    const auto tracker = manager_.GetTracker(network_context_);
    speed_->SetText(fmt::format("current usage: {}/s", ToHumanBytes(tracker->GetUsage(BANDWIDTH_TYPE_DATA, 1, true))));
    const BandwidthType type = usage_type_->GetValue();
    const int64_t usage = tracker->GetUsage(type, usage_period_->GetSeconds());
    usage_->SetText(fmt::format(": {}", type == BANDWIDTH_TYPE_DATA ? ToHumanBytes(usage) : ToHumanInt(usage)));
}

void ReviewNetworkContextBandwidthPanel::ShowRules() {
    const bool has_default = network_context_.HasData();  // the global and the default contexts have none
    const bool uses_default = has_default && manager_.UsesDefaultRules(network_context_);
    rules_status_->SetText(uses_default ? "uses default rules" : "has its own rules");
    edit_rules_->SetText(uses_default ? "set specific rules" : "edit rules");

    bool layout_changed = rules_status_->Show(has_default);
    layout_changed |= use_default_rules_->Show(has_default && !uses_default);
    layout_changed |= ShowGauges();
    if (layout_changed) PostSizeChangedEvent(rules_box_);
}

bool ReviewNetworkContextBandwidthPanel::ShowGauges() {
    const std::vector<BandwidthGauge> rules =
        manager_.GetRules(network_context_)
            ->GetBandwidthStringsAndGaugeTuples(*manager_.GetTracker(network_context_), 0);
    const bool count_changed = rules.size() != gauges_.size();
    for (; gauges_.size() > rules.size(); gauges_.pop_back()) gauges_.back()->Destroy();
    while (gauges_.size() < rules.size()) AddToSizer(gauge_column_, gauges_.emplace_back(new TextAndGauge(rules_box_)));
    for (size_t i = 0; i < rules.size(); ++i) gauges_[i]->SetValue(rules[i].text, rules[i].value, rules[i].range);
    return count_changed;
}

void ReviewNetworkContextBandwidthPanel::EditRules() {
    if (EditBandwidthRules(this, manager_, network_context_)) ShowRules();
}

void ReviewNetworkContextBandwidthPanel::UseDefaultRules() {
    if (!Confirm(this, "Are you sure you want to revert to using the default rules for this context?",
                 {.focus_no = true}))
        return;
    manager_.DeleteRules(network_context_);
    ShowRules();
}

bool EditBandwidthRules(wxWindow* parent, NetworkBandwidthManager& manager, const NetworkContext& network_context) {
    const auto rules = EditInDialog<EditBandwidthRulesPanel>(
        parent, fmt::format("edit bandwidth rules for {}", network_context.ToString()),
        *manager.GetRules(network_context), network_context.GetSummary());
    if (rules) manager.SetRules(network_context, **rules);
    return rules.has_value();
}

}  // namespace tarvel::client

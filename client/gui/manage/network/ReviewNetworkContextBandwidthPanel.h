#pragma once

#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterButton;
class BetterStaticText;
class TextAndGauge;
class TimeDeltaButton;

// Shows the live usage, the monthly history and the rules of one network context, and edits the rules. It refreshes
// itself.
class ReviewNetworkContextBandwidthPanel : public ReviewPanel {
public:
    ReviewNetworkContextBandwidthPanel(wxWindow* parent, GUIContext& context, NetworkContext network_context);

private:
    wxWindow* MakeUsageBox();
    wxWindow* MakeRulesBox();
    void ShowUsage();
    void ShowRules();
    bool ShowGauges();  // returns whether their number changed
    void EditRules();
    void UseDefaultRules();

    NetworkBandwidthManager& manager_;
    const NetworkContext network_context_;

    BetterStaticText* speed_;
    BetterChoice<BandwidthType>* usage_type_;
    TimeDeltaButton* usage_period_;
    BetterStaticText* usage_;

    StaticBox* rules_box_;
    BetterStaticText* rules_status_;
    wxBoxSizer* gauge_column_;
    std::vector<TextAndGauge*> gauges_;
    BetterButton* edit_rules_;
    BetterButton* use_default_rules_;
    WindowTasks tasks_{this};
};

// Edits the rules that are in force for the context in a dialog, and stores them as its own. Returns false on cancel.
bool EditBandwidthRules(wxWindow* parent, NetworkBandwidthManager& manager, const NetworkContext& network_context);

}  // namespace tarvel::client

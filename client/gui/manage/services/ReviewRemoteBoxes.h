#pragma once

#include <vector>

#include "client/gui/manage/services/ReviewServiceBox.h"
#include "foundation/network/bandwidth/BandwidthRules.h"

// The boxes of "review services" about the connection to a service's server, and the account on it.

namespace tarvel::client {

class MenuButton;
class TextAndGauge;

// A summary of the month's traffic, and a gauge for each bandwidth rule.
class BandwidthGauges : public wxPanel {
public:
    explicit BandwidthGauges(wxWindow* parent);
    void SetValue(const std::string& summary, const std::vector<BandwidthGauge>& rules);

private:
    BetterStaticText* summary_;
    BetterBoxSizer* row_;
    std::vector<TextAndGauge*> gauges_;
};

class ReviewNetworkUseBox : public ReviewServiceBox {
public:
    ReviewNetworkUseBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ShowService() override;
    void AcceptNewCertificate();

    BetterStaticText* address_;
    BetterStaticText* status_;
    BetterButton* accept_certificate_;
    BandwidthGauges* bandwidth_;
};

class ReviewAccountBox : public ReviewServiceBox {
public:
    ReviewAccountBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ShowService() override;
    void RefreshAccount();

    BetterStaticText* title_and_expiry_;
    BetterStaticText* status_;
    BetterStaticText* next_sync_;
    BandwidthGauges* bandwidth_;
    BetterButton* refresh_;
    BetterButton* copy_account_key_;
    MenuButton* permissions_;
    bool refreshing_ = false;
};

}  // namespace tarvel::client

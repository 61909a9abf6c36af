#pragma once

#include <functional>
#include <map>

#include "client/core/display/Ratings.h"
#include "client/core/services/Service.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/GUIContext.h"

// The boxes of the "edit service" dialog, except those in ConnectionBoxes.h.

namespace tarvel::client {

class BandwidthRulesCtrl;
class BetterColourControl;
class CheckBox;
class NoneableSpinCtrl;
class NoneableTextCtrl;
class SpinCtrl;
class StringToStringDictControl;
class TextCtrl;

// Edits some entries of a service's dictionary.
class ServiceSettingsBox : public StaticBox {
public:
    using StaticBox::StaticBox;
    virtual void WriteSettings(SerialisableDictionary& settings) = 0;  // or vetoes; a cancelled dialog asks this, too
};

// For the local booru and the client API.
class LocalServerBox : public ServiceSettingsBox {
public:
    LocalServerBox(wxWindow* parent, ServiceType service_type, const SerialisableDictionary& settings);
    void WriteSettings(SerialisableDictionary& settings) override;

private:
    void UpdateUPnPPort();

    NoneableSpinCtrl* port_;
    CheckBox* allow_non_local_connections_;
    CheckBox* support_cors_;
    CheckBox* log_requests_;
    NoneableSpinCtrl* upnp_port_;
    std::map<std::string, NoneableTextCtrl*> link_overrides_;  // by setting; empty for the client API
    BandwidthRulesCtrl* bandwidth_rules_;
};

class RatingsBox : public ServiceSettingsBox {
public:
    RatingsBox(wxWindow* parent, const SerialisableDictionary& settings);
    void WriteSettings(SerialisableDictionary& settings) override;

private:
    BetterChoice<RatingShape>* shape_;
    std::map<RatingState, std::pair<BetterColourControl*, BetterColourControl*>> borders_and_fills_;
};

class NumericalRatingsBox : public ServiceSettingsBox {
public:
    NumericalRatingsBox(wxWindow* parent, const SerialisableDictionary& settings);
    void WriteSettings(SerialisableDictionary& settings) override;

private:
    SpinCtrl* num_stars_;
    CheckBox* allow_zero_;
};

class IPFSSettingsBox : public ServiceSettingsBox {
public:
    // `get_service` builds the service from what is on the screen.
    IPFSSettingsBox(wxWindow* parent, GUIContext& context, const SerialisableDictionary& settings,
                    std::function<ServicePtr()> get_service);
    void WriteSettings(SerialisableDictionary& settings) override;

private:
    TextCtrl* multihash_prefix_;
    CheckBox* use_nocopy_;
    StringToStringDictControl* translations_;
};

}  // namespace tarvel::client

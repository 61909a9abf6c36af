#pragma once

#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

// The value panels of the system predicates that need only choices.

namespace tarvel::client {

class OptionsPanelMimes;

class PanelPredicateSystemHasAudio : public PanelPredicateSystem {
public:
    PanelPredicateSystemHasAudio(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    BetterRadioBox<bool>* has_audio_;
};

class PanelPredicateSystemDuplicateKing : public PanelPredicateSystem {
public:
    PanelPredicateSystemDuplicateKing(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    BetterRadioBox<bool>* is_king_;
};

class PanelPredicateSystemFileService : public PanelPredicateSystem {
public:
    PanelPredicateSystemFileService(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    BetterRadioBox<bool>* is_;
    BetterRadioBox<ContentStatus>* status_;
    BetterRadioBox<ServiceKey>* service_key_;
};

class PanelPredicateSystemMime : public PanelPredicateSystem {
public:
    PanelPredicateSystemMime(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    OptionsPanelMimes* mimes_;
};

}  // namespace tarvel::client

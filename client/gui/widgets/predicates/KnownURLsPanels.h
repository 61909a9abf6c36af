#pragma once

#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

// The value panels of "system:known url".

namespace tarvel::client {

class TextCtrl;
struct URLClass;
template <class T>
class BetterChoice;

// "has" or "does not have", a description, and one control.
class PanelPredicateSystemKnownURLs : public PanelPredicateSystem {
protected:
    explicit PanelPredicateSystemKnownURLs(wxWindow* parent);
    void SetControl(std::string_view description, wxWindow* control);
    TextCtrl* SetTextControl(std::string_view description, std::string_view text = {});
    bool Has() const;

private:
    BetterChoice<bool>* has_;
};

class PanelPredicateSystemKnownURLsExactURL : public PanelPredicateSystemKnownURLs {
public:
    PanelPredicateSystemKnownURLsExactURL(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    TextCtrl* url_;
};

class PanelPredicateSystemKnownURLsDomain : public PanelPredicateSystemKnownURLs {
public:
    PanelPredicateSystemKnownURLsDomain(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    TextCtrl* domain_;
};

class PanelPredicateSystemKnownURLsRegex : public PanelPredicateSystemKnownURLs {
public:
    PanelPredicateSystemKnownURLsRegex(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    TextCtrl* regex_;
};

class PanelPredicateSystemKnownURLsURLClass : public PanelPredicateSystemKnownURLs {
public:
    PanelPredicateSystemKnownURLsURLClass(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    BetterChoice<std::shared_ptr<const URLClass>>* url_class_;
};

}  // namespace tarvel::client

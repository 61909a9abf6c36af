#pragma once

#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

// The value panels of the system predicates that compare numbers.

namespace tarvel::client {

class BytesControl;
class TextCtrl;
template <class T>
class BetterChoice;

// An operator and one number.
class PanelPredicateSystemNumber : public PanelPredicateSystem {
public:
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

protected:
    using Default = std::pair<std::string, int64_t> Defaults::*;
    PanelPredicateSystemNumber(wxWindow* parent, PredicateType predicate_type, GUIContext& context,
                               std::string_view label, int64_t max, Default default_value);

private:
    const Default default_;
    OperatorBox* sign_;
    SpinCtrl* number_;
};

class PanelPredicateSystemHeight : public PanelPredicateSystemNumber {
public:
    PanelPredicateSystemHeight(wxWindow* parent, GUIContext& context);
};

class PanelPredicateSystemWidth : public PanelPredicateSystemNumber {
public:
    PanelPredicateSystemWidth(wxWindow* parent, GUIContext& context);
};

class PanelPredicateSystemNumTags : public PanelPredicateSystemNumber {
public:
    PanelPredicateSystemNumTags(wxWindow* parent, GUIContext& context);
};

class PanelPredicateSystemNumWords : public PanelPredicateSystemNumber {
public:
    PanelPredicateSystemNumWords(wxWindow* parent, GUIContext& context);
};

class PanelPredicateSystemRatio : public PanelPredicateSystem {
public:
    PanelPredicateSystemRatio(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    OperatorBox* sign_;
    SpinCtrl* width_;
    SpinCtrl* height_;
};

class PanelPredicateSystemNumPixels : public PanelPredicateSystem {
public:
    PanelPredicateSystemNumPixels(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    OperatorBox* sign_;
    SpinCtrl* number_;
    BetterChoice<int64_t>* unit_;
};

class PanelPredicateSystemSize : public PanelPredicateSystem {
public:
    PanelPredicateSystemSize(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    OperatorBox* sign_;
    BytesControl* bytes_;
};

class PanelPredicateSystemDuration : public PanelPredicateSystem {
public:
    PanelPredicateSystemDuration(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    OperatorBox* sign_;
    SpinCtrl* seconds_;
    SpinCtrl* milliseconds_;
};

class PanelPredicateSystemLimit : public PanelPredicateSystem {
public:
    PanelPredicateSystemLimit(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;
    void WriteDefaults(Defaults& defaults) const override;

private:
    SpinCtrl* limit_;
};

class PanelPredicateSystemTagAsNumber : public PanelPredicateSystem {
public:
    PanelPredicateSystemTagAsNumber(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    TextCtrl* namespace_;
    OperatorBox* sign_;
    SpinCtrl* number_;
};

class PanelPredicateSystemDuplicateRelationships : public PanelPredicateSystem {
public:
    PanelPredicateSystemDuplicateRelationships(wxWindow* parent, GUIContext& context);
    PredicateValue GetInfo() const override;

private:
    OperatorBox* sign_;
    SpinCtrl* count_;
    BetterRadioBox<DuplicateType>* duplicate_type_;
};

}  // namespace tarvel::client

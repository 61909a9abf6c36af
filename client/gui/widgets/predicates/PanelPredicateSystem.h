#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <wx/panel.h>

#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/media/search/Predicate.h"

namespace tarvel::client {

class GUIContext;
class SpinCtrl;
template <class T>
class BetterRadioBox;

// The base of the rows of controls that state the value of one system predicate. All are built from a parent and the
// context, and some start with the user's defaults.
class PanelPredicateSystem : public wxPanel {
public:
    using Defaults = LegacyOptions::FileSystemPredicates;

    // Both throw VetoException when the controls hold nothing that can be searched for.
    virtual PredicateValue GetInfo() const = 0;
    virtual Predicates GetPredicates() const { return {Predicate(predicate_type_, GetInfo())}; }

    // For the options dialog: writes the values from which panels of this kind start, if they have any.
    virtual void WriteDefaults(Defaults& /*defaults*/) const {}

    wxWindow* GetFocusControl() { return focus_control_ ? focus_control_ : this; }

protected:
    using OperatorBox = BetterRadioBox<Comparison>;

    PanelPredicateSystem(wxWindow* parent, PredicateType predicate_type)
        : wxPanel(parent), predicate_type_(predicate_type) {}

    static Defaults GetDefaults(GUIContext& context);
    // Chooses the first operator for std::nullopt, which FindComparison returns for the text of a damaged option.
    OperatorBox* MakeOperatorBox(std::optional<Comparison> value,
                                 const std::vector<Comparison>& operators = {Comparison::LESS, Comparison::ABOUT,
                                                                             Comparison::EQUAL, Comparison::MORE});
    wxWindow* MakeLabel(std::string_view text);
    // Lays out the label, followed by the items. The last ones go below them where large text leaves too little room.
    void SetRow(std::string_view label, LayoutItems items, wxWindow* focus_control, const LayoutItems& last_items = {});

private:
    const PredicateType predicate_type_;
    wxWindow* focus_control_ = nullptr;
};

}  // namespace tarvel::client

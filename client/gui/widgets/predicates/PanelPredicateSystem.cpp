#include "client/gui/widgets/predicates/PanelPredicateSystem.h"

#include "client/gui/widgets/controls/BetterStaticText.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/toolkit/SpokenNames.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

namespace {

bool IsLabel(wxWindow* window) {
    return dynamic_cast<wxStaticText*>(window) != nullptr;
}

void SetSpokenLabels(const LayoutItems& items, wxWindow* text) {
    for (size_t i = 0; i < items.size(); ++i) {
        wxWindow* control = items[i].window;
        if (!control || IsLabel(control) || dynamic_cast<BetterRadioBox<Comparison>*>(control)) continue;
        SetSpokenLabel(items[i], text);
        if (i + 1 < items.size() && IsLabel(items[i + 1].window))
            SetSpokenLabel(items[i], items[i + 1].window);  // its unit
    }
}

}  // namespace

PanelPredicateSystem::Defaults PanelPredicateSystem::GetDefaults(GUIContext& context) {
    return context.legacy_options().Load()->file_system_predicates;
}

PanelPredicateSystem::OperatorBox* PanelPredicateSystem::MakeOperatorBox(std::optional<Comparison> value,
                                                                         const std::vector<Comparison>& operators) {
    Choices<Comparison> choices;
    for (Comparison op : operators) choices.emplace_back(comparison_string_lookup[op], op);
    auto* box = new OperatorBox(this, choices);
    if (value) box->SetValue(*value);
    return box;
}

wxWindow* PanelPredicateSystem::MakeLabel(std::string_view text) {
    return new BetterStaticText(this, text);
}

void PanelPredicateSystem::SetRow(std::string_view label, LayoutItems items, wxWindow* focus_control,
                                  const LayoutItems& last_items) {
    // Labels of one width put the controls of stacked rows into a column.
    wxWindow* text = MakeLabel(label);
    if (label.size() > std::string_view("system:").size()) SetMinSizeInCharacters(text, 15);
    SetSpokenLabels(items, text);
    SetSpokenLabels(last_items, text);
    items.insert(items.begin(), {text, Gap(4)});
    wxSizer* row = Row(items);
    if (!last_items.empty()) {
        wxSizer* rest = Row(last_items);
        const bool fits = row->GetMinSize().x + rest->GetMinSize().x < wxGetClientDisplayRect().width * 3 / 4;
        if (!fits) {  // below the first item after the label and the operator
            int indent = 0;
            for (size_t i = 0; i < 3; ++i) indent += row->GetItem(i)->GetMinSizeWithBorder().x;
            rest->Insert(0, indent, 0);
        }
        row = fits ? Row({row, rest}) : Column({row, rest});
    }
    SetSizer(row);
    focus_control_ = focus_control;
}

}  // namespace tarvel::client

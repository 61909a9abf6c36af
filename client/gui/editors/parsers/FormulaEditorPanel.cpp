#include "client/gui/editors/parsers/FormulaEditorPanel.h"

#include <fmt/format.h>

#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/parsers/TestPanels.h"
#include "client/gui/editors/strings/StringButtons.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

FormulaEditorPanel::FormulaEditorPanel(wxWindow* parent, std::string_view type_name) : EditPanel(parent) {
    std::string anchor(type_name);
    std::ranges::replace(anchor, ' ', '_');

    edit_box_ = new StaticBox(this, "edit");
    boxes_ = Row({Grow(edit_box_)});
    SetSizer(Column({
        HelpPageRow(this, fmt::format("{} formula", type_name), fmt::format("{} formulae", type_name),
                    fmt::format("downloader_parsers_formulae.html#{}_formula", anchor)),
        Grow(boxes_),
    }));
}

wxWindow* FormulaEditorPanel::edit_box() const {
    return edit_box_;
}

void FormulaEditorPanel::Finish(GUIContext& context, const ParseFormula& formula, TestContext test_context,
                                const LayoutItems& controls) {
    match_ = new StringMatchButton(edit_box_, formula.GetStringMatch());
    converter_ = new StringConverterButton(edit_box_, formula.GetStringConverter());
    for (const LayoutItem& control : controls) edit_box_->Add(control);
    edit_box_->Add({
        Gap(),
        WrappedText(edit_box_,
                    "Newlines are removed from parsed strings right after parsing, before this String Match is tested.",
                    460),
        match_,
        converter_,
    });

    auto* test_box = new StaticBox(this, "test");
    test_panel_ = new TestPanel(test_box, context, [this] { return TestOf(GetValue()); }, std::move(test_context));
    test_box->Add(Grow(test_panel_));
    AddToSizer(boxes_, Grow(test_box));
}

const StringMatch& FormulaEditorPanel::GetStringMatch() const {
    return match_->GetValue();
}

const StringConverter& FormulaEditorPanel::GetStringConverter() const {
    return converter_->GetValue();
}

TestContext FormulaEditorPanel::GetTestContext() const {
    return test_panel_->GetTestContext();
}

}  // namespace tarvel::client

#pragma once

#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class GUIContext;
class StaticBox;
class StringConverterButton;
class StringMatchButton;
class TestPanel;

// The base of the editors of the four types of formula: an "edit" box that ends with the string match and the string
// converter, beside a "test" box. The subclass makes its controls in edit_box() and then calls Finish.
class FormulaEditorPanel : public EditPanel<ParseFormulaPtr> {
protected:
    // `type_name` is for the help button: "html", "context variable".
    FormulaEditorPanel(wxWindow* parent, std::string_view type_name);

    wxWindow* edit_box() const;
    void Finish(GUIContext& context, const ParseFormula& formula, TestContext test_context,
                const LayoutItems& controls);

    const StringMatch& GetStringMatch() const;
    const StringConverter& GetStringConverter() const;
    TestContext GetTestContext() const;

private:
    StaticBox* edit_box_;
    StringMatchButton* match_ = nullptr;
    StringConverterButton* converter_ = nullptr;
    TestPanel* test_panel_ = nullptr;
    BetterBoxSizer* boxes_;
};

}  // namespace tarvel::client

#pragma once

#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class GUIContext;
class TextCtrl;

// A box that describes a formula, and lets the user edit it or replace it by one of another type.
class EditFormulaPanel : public EditPanel<ParseFormulaPtr> {
public:
    // `formula` may be null, which disables the box.
    EditFormulaPanel(wxWindow* parent, GUIContext& context, ParseFormulaPtr formula,
                     TestContextCallable get_test_context);

    ParseFormulaPtr GetValue() override { return formula_; }
    void OnChange(std::function<void()> callback) { on_change_ = std::move(callback); }

private:
    void SetFormula(ParseFormulaPtr formula);
    std::optional<ParseFormulaPtr> RunTypeEditor();
    void ChangeType();

    GUIContext& context_;
    ParseFormulaPtr formula_;
    const TestContextCallable get_test_context_;
    std::function<void()> on_change_;
    TextCtrl* description_;
};

}  // namespace tarvel::client

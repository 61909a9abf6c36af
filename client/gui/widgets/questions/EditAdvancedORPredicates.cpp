#include "client/gui/widgets/questions/EditAdvancedORPredicates.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/media/search/LogicExpressionQueryParser.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr std::string_view EXPLANATION =
    "Enter a complicated tag search here as text, such as '( blue eyes and blonde hair ) or ( green eyes and red hair "
    ")', and this should turn it into tarvel-compatible search predicates.\n\n"
    "Accepted operators: not (!, -), and (&&), or (||), implies (=>), xor, xnor (iff, <=>), nand, nor.\n"
    "Parentheses work the usual way. \\ can be used to escape characters (e.g. to search for tags including "
    "parentheses)";

}  // namespace

EditAdvancedORPredicates::EditAdvancedORPredicates(wxWindow* parent, std::string_view initial_string)
    : ChoicePanel(parent) {
    auto* explanation = WrappedText(this, EXPLANATION, ConvertTextToPixelWidth(this, 96));
    input_ = new TextCtrl(this, initial_string);
    input_->OnChange([this] { ParseAndPreview(); });
    input_->OnEnter([this] { OKParent(); });
    preview_ = new SaneMultilineTextCtrl(this, "", wxTE_READONLY, {64, 6});

    SetSizer(Column({
        explanation,
        Grow(WrapInGrid(this, {{"Input: ", input_}, {"Result preview: ", Grow(preview_)}})),
    }));
    ParseAndPreview();
    SetFocusLater(input_);
}

Predicates EditAdvancedORPredicates::ParseAndPreview() {
    Predicates predicates;
    try {
        if (!input_->IsEmpty()) predicates = GetPredicatesFromLogicExpression(input_->GetText());
    } catch (const ParseException&) {
        SetTextColour(preview_, COLOUR_RED);
        preview_->SetText("Could not parse!");
        return {};
    }
    std::vector<std::string> lines;
    for (const Predicate& predicate : predicates) lines.push_back(predicate.ToString());
    SetTextColour(preview_, COLOUR_GREEN);
    preview_->SetText(JoinTexts(lines, "\n"));
    return predicates;
}

Predicates EditAdvancedORPredicates::GetValue() {
    Predicates predicates = ParseAndPreview();
    if (predicates.empty()) throw VetoException("Please enter a string that parses into a set of search rules.");
    return predicates;
}

}  // namespace tarvel::client

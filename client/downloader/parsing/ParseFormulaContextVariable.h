#pragma once

#include "client/downloader/parsing/ParseFormula.h"

namespace tarvel::client {

// A formula that ignores the document and returns a value of the parsing context.
class ParseFormulaContextVariable
    : public Serialisable<ParseFormulaContextVariable, SERIALISABLE_TYPE_PARSE_FORMULA_CONTEXT_VARIABLE, 1,
                          ParseFormula> {
public:
    explicit ParseFormulaContextVariable(std::string variable_name = "url", StringMatch string_match = {},
                                         StringConverter string_converter = MakeDefaultConverter());

    std::string ToPrettyString() const override;
    std::string ToPrettyMultilineString() const override;

    auto ToTuple() const { return std::tie(variable_name_, string_match_, string_converter_); }

protected:
    void FindRawTexts(const ParsingContext& context, const std::string& text, RawTexts& found) const override;

    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::string variable_name_;
};

}  // namespace tarvel::client

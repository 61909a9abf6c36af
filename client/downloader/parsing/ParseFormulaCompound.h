#pragma once

#include "client/downloader/parsing/ParseFormula.h"

namespace tarvel::client {

// A formula that puts the results of other formulae into a phrase, in place of "\1", "\2" and so on.
class ParseFormulaCompound
    : public Serialisable<ParseFormulaCompound, SERIALISABLE_TYPE_PARSE_FORMULA_COMPOUND, 1, ParseFormula> {
public:
    explicit ParseFormulaCompound(std::vector<ParseFormulaPtr> formulae = {MakeDefaultParseFormula()},
                                  std::string sub_phrase = "\\1", StringMatch string_match = {},
                                  StringConverter string_converter = MakeDefaultConverter());

    std::string ToPrettyString() const override;
    std::string ToPrettyMultilineString() const override;

    auto ToTuple() const { return std::tie(formulae_, sub_phrase_, string_match_, string_converter_); }

protected:
    void FindRawTexts(const ParsingContext& context, const std::string& text, RawTexts& found) const override;

    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::vector<ParseFormulaPtr> formulae_;
    std::string sub_phrase_;
};

}  // namespace tarvel::client

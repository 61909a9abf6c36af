#include "client/downloader/parsing/ParseFormulaContextVariable.h"

#include <fmt/format.h>

namespace tarvel::client {

ParseFormulaContextVariable::ParseFormulaContextVariable(std::string variable_name, StringMatch string_match,
                                                         StringConverter string_converter)
    : Serialisable(std::move(string_match), std::move(string_converter)), variable_name_(std::move(variable_name)) {}

void ParseFormulaContextVariable::FindRawTexts(const ParsingContext& context, const std::string&,
                                               RawTexts& found) const {
    if (const std::string* value = context.Find(variable_name_)) found.Add(*value);
}

std::string ParseFormulaContextVariable::ToPrettyString() const {
    return fmt::format("CONTEXT VARIABLE: {}", variable_name_);
}

std::string ParseFormulaContextVariable::ToPrettyMultilineString() const {
    return fmt::format("--CONTEXT VARIABLE--\n\nfetch the \"{}\" variable from the parsing context", variable_name_);
}

JsonValue ParseFormulaContextVariable::GetSerialisableInfo() const {
    return ToJsonList(variable_name_, string_match_, string_converter_);
}

void ParseFormulaContextVariable::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, variable_name_, string_match_, string_converter_);
}

}  // namespace tarvel::client

#include "client/downloader/parsing/ParseFormulaCompound.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

std::string Substitute(std::string_view phrase, std::string_view placeholder, std::string_view value) {
    std::string result;
    for (size_t at = 0; (at = phrase.find(placeholder)) != std::string_view::npos;) {
        result.append(phrase.substr(0, at)).append(value);
        phrase.remove_prefix(at + placeholder.size());
        if (result.size() > MAX_PARSED_SIZE) throw ParseException("The formula's results are too large!");
    }
    return result += phrase;
}

}  // namespace

ParseFormulaCompound::ParseFormulaCompound(std::vector<ParseFormulaPtr> formulae, std::string sub_phrase,
                                           StringMatch string_match, StringConverter string_converter)
    : Serialisable(std::move(string_match), std::move(string_converter)),
      formulae_(std::move(formulae)),
      sub_phrase_(std::move(sub_phrase)) {}

void ParseFormulaCompound::FindRawTexts(const ParsingContext& context, const std::string& text, RawTexts& found) const {
    std::vector<std::vector<std::string>> streams;
    size_t count = 0;
    for (const ParseFormulaPtr& formula : formulae_) {
        streams.push_back(formula->ParseTexts(context, text));
        if (streams.back().empty()) return;
        count = std::max(count, streams.back().size());
    }

    for (size_t i = 0; i < count; ++i) {
        std::string phrase = sub_phrase_;
        for (size_t n = 0; n < streams.size(); ++n) {
            phrase = Substitute(phrase, fmt::format("\\{}", n + 1), streams[n][std::min(i, streams[n].size() - 1)]);
        }
        found.Add(std::move(phrase));
    }
}

std::string ParseFormulaCompound::ToPrettyString() const {
    return fmt::format("COMPOUND with {} formulae.", ToHumanInt(std::ssize(formulae_)));
}

std::string ParseFormulaCompound::ToPrettyMultilineString() const {
    std::vector<std::string> paragraphs{"--COMPOUND--"};
    for (const ParseFormulaPtr& formula : formulae_) paragraphs.push_back(formula->ToPrettyMultilineString());
    paragraphs.push_back(fmt::format("and substitute into {}", sub_phrase_));
    return JoinTexts(paragraphs, "\n\n");
}

JsonValue ParseFormulaCompound::GetSerialisableInfo() const {
    return ToJsonList(ToSerialisableListTuple(formulae_), sub_phrase_, string_match_, string_converter_);
}

void ParseFormulaCompound::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue formulae;
    ReadJsonList(info, formulae, sub_phrase_, string_match_, string_converter_);
    formulae_ = FromSerialisableListTuple<ParseFormulaPtr>(formulae);
}

}  // namespace tarvel::client

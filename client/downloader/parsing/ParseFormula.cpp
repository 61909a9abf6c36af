#include "client/downloader/parsing/ParseFormula.h"

#include <fmt/format.h>

#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ParsingCache.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

std::vector<ParsedValue> ParseFormula::Parse(const ParsingContext& context, const std::string& text) const {
    const LargePage page(text);
    RawTexts found;
    FindRawTexts(context, text, found);

    std::vector<ParsedValue> results;
    size_t size = 0;
    for (std::string& raw : found.Get()) {
        CheckIfThreadShuttingDown();
        std::erase_if(raw, [](char c) { return c == '\r' || c == '\n'; });
        if (!string_match_.Matches(raw)) continue;
        try {
            results.push_back(string_converter_.Convert(std::move(raw)));
        } catch (const StringConvertException&) {
            continue;
        }
        size += std::visit([](const auto& value) { return value.size(); }, results.back());
        if (size > MAX_PARSED_SIZE) throw ParseException("The formula's results are too large!");
    }
    return results;
}

std::vector<std::string> ParseFormula::ParseTexts(const ParsingContext& context, const std::string& text) const {
    std::vector<std::string> texts;
    for (ParsedValue& value : Parse(context, text)) {
        if (auto* result = std::get_if<std::string>(&value)) texts.push_back(std::move(*result));
    }
    return texts;
}

std::string ParseFormula::ParsePretty(const ParsingContext& context, const std::string& text) const {
    const std::vector<ParsedValue> results = Parse(context, text);
    std::vector<std::string> lines{fmt::format("*** {} RESULTS BEGIN ***", ToHumanInt(std::ssize(results)))};
    for (const ParsedValue& result : results) lines.push_back(MakeParsedTextPretty(result));
    lines.emplace_back("*** RESULTS END ***");
    return JoinTexts(lines, ParsesSeparatedContent() ? "\n\n" : "\n");
}

std::string ParseFormula::DescribeSteps(std::string_view header, std::vector<std::string> steps) const {
    for (std::string& step : string_converter_.GetTransformationStrings()) steps.push_back(std::move(step));
    return fmt::format("{}\n{}", header, JoinTexts(steps, "\nand then "));
}

void ParseFormula::RawTexts::Add(std::string text) {
    size_ += sizeof(std::string) + text.size();
    if (size_ > MAX_PARSED_SIZE) throw ParseException("The formula's results are too large!");
    texts_.push_back(std::move(text));
}

ParseFormulaPtr MakeDefaultParseFormula() {
    return std::make_shared<ParseFormulaHTML>();
}

}  // namespace tarvel::client

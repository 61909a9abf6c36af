#include "client/downloader/parsing/ParseFormulaHTML.h"

#include <fmt/format.h>

#include "client/downloader/parsing/ParsingCache.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Version 2 had a record of two counts, a prefix and a suffix in place of the converter.
StringConverter ConvertCullingAndAdding(const JsonValue& record) {
    const auto [front, back, prefix, suffix] = FromJson<std::tuple<int64_t, int64_t, std::string, std::string>>(record);
    std::vector<StringTransformation> steps;
    if (front > 0) steps.push_back({STRING_TRANSFORMATION_CLIP_TEXT_FROM_BEGINNING, front});
    if (front < 0) steps.push_back({STRING_TRANSFORMATION_REMOVE_TEXT_FROM_END, front});
    if (back > 0) steps.push_back({STRING_TRANSFORMATION_CLIP_TEXT_FROM_END, back});
    if (back < 0) steps.push_back({STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING, back});
    if (!prefix.empty()) steps.push_back({STRING_TRANSFORMATION_PREPEND_TEXT, prefix});
    if (!suffix.empty()) steps.push_back({STRING_TRANSFORMATION_APPEND_TEXT, suffix});
    return StringConverter(std::move(steps), "parsed information");
}

}  // namespace

ParseFormulaHTML::ParseFormulaHTML(std::vector<ParseRuleHTML> tag_rules, HTMLContent content_to_fetch,
                                   std::string attribute_to_fetch, StringMatch string_match,
                                   StringConverter string_converter)
    : Serialisable(std::move(string_match), std::move(string_converter)),
      tag_rules_(std::move(tag_rules)),
      content_to_fetch_(content_to_fetch),
      attribute_to_fetch_(std::move(attribute_to_fetch)) {}

void ParseFormulaHTML::FindRawTexts(const ParsingContext&, const std::string& text, RawTexts& found) const {
    ParsingCache::HtmlPtr document;
    try {
        document = ParsingCache::Shared().GetSoup(text);
    } catch (const ParseException& error) {
        throw ParseException(
            fmt::format("Unable to parse that HTML: {}. HTML Sample: {}", error.what(), CutToCodePoints(text, 1024)));
    }

    std::vector<HtmlDocument::Node> nodes{HtmlDocument::ROOT};
    for (const ParseRuleHTML& rule : tag_rules_) nodes = rule.GetNodes(*document, nodes);

    for (HtmlDocument::Node node : nodes) {
        std::string raw;
        if (content_to_fetch_ == HTML_CONTENT_ATTRIBUTE) {
            raw = document->GetAttribute(node, attribute_to_fetch_).value_or("");
        } else if (content_to_fetch_ == HTML_CONTENT_STRING) {
            raw = document->GetFirstText(node);
        } else if (content_to_fetch_ == HTML_CONTENT_HTML) {
            raw = document->GetOuterHtml(node);
        }
        if (!raw.empty()) found.Add(std::move(raw));
    }
}

std::string ParseFormulaHTML::ToPrettyString() const {
    return fmt::format("HTML with {} tag rules.", ToHumanInt(std::ssize(tag_rules_)));
}

std::string ParseFormulaHTML::ToPrettyMultilineString() const {
    std::vector<std::string> steps;
    for (const ParseRuleHTML& rule : tag_rules_) steps.push_back(rule.ToString());
    if (content_to_fetch_ == HTML_CONTENT_ATTRIBUTE) {
        steps.push_back(fmt::format("get the {} attribute of those tags", attribute_to_fetch_));
    } else {
        steps.emplace_back(content_to_fetch_ == HTML_CONTENT_STRING ? "get the text content of those tags"
                                                                    : "get the html of those tags");
    }
    return DescribeSteps("--HTML--", std::move(steps));
}

JsonValue ParseFormulaHTML::GetSerialisableInfo() const {
    return ToJsonList(ToSerialisableListTuple(tag_rules_), content_to_fetch_, attribute_to_fetch_, string_match_,
                      string_converter_);
}

void ParseFormulaHTML::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue rules;
    std::optional<std::string> attribute;
    ReadJsonList(info, rules, content_to_fetch_, attribute, string_match_, string_converter_);
    tag_rules_ = FromSerialisableListTuple<ParseRuleHTML>(rules);
    attribute_to_fetch_ = attribute.value_or("");
}

std::pair<int, JsonValue> ParseFormulaHTML::UpdateSerialisableInfo(int version, JsonValue old_info) {
    auto old = [&old_info](size_t index) -> const JsonValue& { return At(old_info, index); };
    switch (version) {
        case 1:
            return {2, ToJsonList(old(0), old(1), ToJsonList(0, 0, "", ""))};
        case 2:
            return {3, ToJsonList(old(0), old(1), ConvertCullingAndAdding(old(2)))};
        case 3:
            return {4, ToJsonList(old(0), old(1), StringMatch(), old(2))};
        case 4: {
            const auto attribute = FromJson<std::optional<std::string>>(old(1));
            return {5, ToJsonList(old(0), attribute ? HTML_CONTENT_ATTRIBUTE : HTML_CONTENT_STRING,
                                  attribute.value_or(""), old(2), old(3))};
        }
        case 5: {
            std::vector<ParseRuleHTML> rules;
            for (const JsonValue& triple : AsList(old(0))) {
                ParseRuleHTML::Fields fields;
                std::optional<TextMap> attributes;
                ReadJsonList(triple, fields.tag_name, attributes, fields.tag_index);
                fields.tag_attributes = attributes.value_or(TextMap());
                rules.emplace_back(std::move(fields));
            }
            return {6, ToJsonList(ToSerialisableListTuple(rules), old(1), old(2), old(3), old(4))};
        }
        default:
            return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    }
}

}  // namespace tarvel::client

#include "client/downloader/parsing/ParseRuleHTML.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

using Node = HtmlDocument::Node;

// Each input node has its own walk, so nested input nodes multiply the work and the results of every further rule.
constexpr size_t MAX_VISITS = 100'000'000;
constexpr size_t MAX_NODES = 5'000'000;

}  // namespace

ParseRuleHTML::ParseRuleHTML() = default;

std::vector<Node> ParseRuleHTML::GetNodes(const HtmlDocument& document, const std::vector<Node>& nodes) const {
    std::vector<Node> found;
    size_t visits = 0;
    for (Node start : nodes) {
        int64_t count = 0;
        if (fields_.rule_type == HTML_RULE_TYPE_DESCENDING) {
            for (Node node = start + 1, end = document.GetEnd(start); node < end; ++node, ++visits) {
                if (!document.IsTag(node) || !Fits(document, node)) continue;
                if (fields_.tag_index && count++ != *fields_.tag_index) continue;
                found.push_back(node);
                if (fields_.tag_index) break;
            }
        } else {
            for (Node node = start; node != HtmlDocument::ROOT; ++visits) {
                node = document.GetParent(node);
                if (fields_.tag_name && document.GetTagName(node) != *fields_.tag_name) continue;
                if (++count != fields_.tag_depth) continue;
                found.push_back(node);
                break;
            }
        }
        if (visits > MAX_VISITS || found.size() > MAX_NODES) throw ParseException("The tag rules find too many tags!");
    }

    if (fields_.should_test_tag_string) {
        std::erase_if(found,
                      [&](Node node) { return !fields_.tag_string_string_match.Matches(document.GetFirstText(node)); });
    }
    return found;
}

bool ParseRuleHTML::Fits(const HtmlDocument& document, Node node) const {
    if (fields_.tag_name && document.GetTagName(node) != *fields_.tag_name) return false;
    return std::ranges::all_of(fields_.tag_attributes, [&](const TextMap::Entry& attribute) {
        return document.HasAttributeValue(node, attribute.first, attribute.second);
    });
}

std::string ParseRuleHTML::ToString() const {
    std::string text;
    if (fields_.rule_type == HTML_RULE_TYPE_DESCENDING) {
        text = "search descendents for";
        text += fields_.tag_index ? fmt::format(" the {}", ConvertIntToPrettyOrdinalString(*fields_.tag_index + 1))
                                  : " every";
        if (fields_.tag_name) text += fmt::format(" <{}>", *fields_.tag_name);
        text += " tag";
        std::vector<std::string> pairs;
        for (const auto& [name, value] : fields_.tag_attributes) pairs.push_back(fmt::format("{}={}", name, value));
        if (!pairs.empty()) text += fmt::format(" with attributes {}", JoinTexts(pairs, ", "));
    } else if (fields_.tag_name) {
        text = fmt::format("walk back up ancestors to the {} <{}> tag",
                           ConvertIntToPrettyOrdinalString(fields_.tag_depth), *fields_.tag_name);
    } else {
        text = fmt::format("walk back up ancestors {} tag levels", ToHumanInt(fields_.tag_depth));
    }
    if (fields_.should_test_tag_string) {
        text += fmt::format(" with strings that match {}", fields_.tag_string_string_match.ToString());
    }
    return text;
}

JsonValue ParseRuleHTML::GetSerialisableInfo() const {
    return ToJsonList(fields_.rule_type, fields_.tag_name,
                      attributes_are_null_ ? JsonValue() : ToJson(fields_.tag_attributes), fields_.tag_index,
                      depth_is_null_ ? JsonValue() : ToJson(fields_.tag_depth), fields_.should_test_tag_string,
                      fields_.tag_string_string_match);
}

void ParseRuleHTML::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::optional<TextMap> attributes;
    std::optional<int32_t> index, depth;
    ReadJsonList(info, fields_.rule_type, fields_.tag_name, attributes, index, depth, fields_.should_test_tag_string,
                 fields_.tag_string_string_match);
    if (fields_.rule_type != HTML_RULE_TYPE_DESCENDING && fields_.rule_type != HTML_RULE_TYPE_ASCENDING) {
        throw SerialisationException("An HTML rule is of an unknown type!");
    }
    attributes_are_null_ = !attributes;
    depth_is_null_ = !depth;
    fields_.tag_attributes = attributes.value_or(TextMap());
    fields_.tag_index = index;
    fields_.tag_depth = depth.value_or(1);
}

std::pair<int, JsonValue> ParseRuleHTML::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    JsonList info = AsList(old_info);
    info.emplace_back(false);
    info.push_back(ToJson(StringMatch()));
    return {2, std::move(info)};
}

}  // namespace tarvel::client

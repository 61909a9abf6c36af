#include "client/downloader/parsing/ParseFormulaJSON.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/downloader/parsing/ParsingCache.h"
#include "foundation/base/serialisation/WebJson.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

using Member = std::pair<std::string_view, const JsonValue*>;

// The members whose keys match, sorted by key. A value that is not an object has none.
std::vector<Member> GetMembers(const JsonValue& value, const StringMatch& key_match = {}) {
    std::vector<Member> members;
    if (!value.is_object()) return members;
    for (const auto& member : value.get_object()) {
        if (key_match.Matches(member.key())) members.emplace_back(member.key(), &member.value());
    }
    std::ranges::sort(members);
    return members;
}

void Follow(const JSONParseRule& rule, const JsonValue& value, std::vector<const JsonValue*>& next) {
    const JsonList* list = value.if_array();
    if (rule.type == JSON_PARSE_RULE_TYPE_INDEXED_ITEM) {
        if (list && static_cast<size_t>(rule.index) < list->size()) next.push_back(list->begin() + rule.index);
    } else if (rule.type == JSON_PARSE_RULE_TYPE_DICT_KEY) {
        for (const Member& member : GetMembers(value, rule.key)) next.push_back(member.second);
    } else if (list) {
        for (const JsonValue& item : *list) next.push_back(&item);
    } else {
        for (const Member& member : GetMembers(value)) next.push_back(member.second);
    }
}

std::string ScalarToString(const JsonValue& value) {
    if (value.is_null()) return "None";
    if (value.is_bool()) return value.get_bool() ? "True" : "False";
    if (value.is_string() && !IsLongInteger(value)) return std::string(AsText(value));
    return DumpWebJson(value);
}

}  // namespace

JsonValue JSONParseRule::ToJson() const {
    if (type == JSON_PARSE_RULE_TYPE_DICT_KEY) return ToJsonList(type, key);
    if (type == JSON_PARSE_RULE_TYPE_INDEXED_ITEM) return ToJsonList(type, index);
    return ToJsonList(type, std::nullopt);
}

JSONParseRule JSONParseRule::FromJson(const JsonValue& value) {
    const auto [type, data] = tarvel::FromJson<std::pair<JSONParseRuleType, JsonValue>>(value);
    switch (type) {
        case JSON_PARSE_RULE_TYPE_DICT_KEY:
            return {type, tarvel::FromJson<StringMatch>(data)};
        case JSON_PARSE_RULE_TYPE_ALL_ITEMS:
            return AllItems();
        case JSON_PARSE_RULE_TYPE_INDEXED_ITEM:
            return Item(tarvel::FromJson<int32_t>(data));
    }
    throw SerialisationException("A JSON rule is of an unknown type!");
}

std::string RenderJSONParseRule(const JSONParseRule& rule) {
    if (rule.type == JSON_PARSE_RULE_TYPE_DICT_KEY) {
        return fmt::format("get the entries that match \"{}\"", rule.key.ToString());
    }
    if (rule.type == JSON_PARSE_RULE_TYPE_INDEXED_ITEM) {
        return fmt::format("get the {} item", ConvertIntToPrettyOrdinalString(rule.index + 1));
    }
    return "get all items";
}

ParseFormulaJSON::ParseFormulaJSON(std::vector<JSONParseRule> parse_rules, JSONContent content_to_fetch,
                                   StringMatch string_match, StringConverter string_converter)
    : Serialisable(std::move(string_match), std::move(string_converter)),
      parse_rules_(std::move(parse_rules)),
      content_to_fetch_(content_to_fetch) {}

void ParseFormulaJSON::FindRawTexts(const ParsingContext&, const std::string& text, RawTexts& found) const {
    ParsingCache::JsonPtr document;
    try {
        document = ParsingCache::Shared().GetJSON(text);
    } catch (const SerialisationException& error) {
        throw NotJSONException(
            fmt::format("Unable to parse that JSON: {}. JSON sample: {}", error.what(), CutToCodePoints(text, 1024)));
    }

    std::vector<const JsonValue*> values{document.get()};
    for (const JSONParseRule& rule : parse_rules_) {
        std::vector<const JsonValue*> next;
        for (const JsonValue* value : values) Follow(rule, *value, next);
        values = std::move(next);
    }

    for (const JsonValue* value : values) {
        if (content_to_fetch_ == JSON_CONTENT_STRING) {
            if (!value->is_structured()) found.Add(ScalarToString(*value));
        } else if (content_to_fetch_ == JSON_CONTENT_JSON) {
            found.Add(DumpWebJson(*value));
        } else if (content_to_fetch_ == JSON_CONTENT_DICT_KEYS) {
            for (const Member& member : GetMembers(*value)) found.Add(std::string(member.first));
        }
    }
}

std::string ParseFormulaJSON::ToPrettyString() const {
    return fmt::format("JSON with {} parse rules.", ToHumanInt(std::ssize(parse_rules_)));
}

std::string ParseFormulaJSON::ToPrettyMultilineString() const {
    std::vector<std::string> steps;
    for (const JSONParseRule& rule : parse_rules_) steps.push_back(RenderJSONParseRule(rule));
    if (content_to_fetch_ == JSON_CONTENT_STRING) {
        steps.emplace_back("get final data content, converting to strings as needed");
    } else {
        steps.emplace_back(content_to_fetch_ == JSON_CONTENT_JSON ? "get the json beneath" : "get the dictionary keys");
    }
    return DescribeSteps("--JSON--", std::move(steps));
}

JsonValue ParseFormulaJSON::GetSerialisableInfo() const {
    return ToJsonList(parse_rules_, content_to_fetch_, string_match_, string_converter_);
}

void ParseFormulaJSON::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, parse_rules_, content_to_fetch_, string_match_, string_converter_);
}

std::pair<int, JsonValue> ParseFormulaJSON::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    std::vector<JSONParseRule> rules;
    for (const JsonValue& rule : AsList(At(old_info, 0))) {
        if (rule.is_null()) {
            rules.push_back(JSONParseRule::AllItems());
        } else if (rule.is_string()) {
            rules.push_back(JSONParseRule::Key(FromJson<std::string>(rule)));
        } else {
            rules.push_back(JSONParseRule::Item(FromJson<int64_t>(rule)));
        }
    }
    return {2, ToJsonList(rules, At(old_info, 1), At(old_info, 2), At(old_info, 3))};
}

}  // namespace tarvel::client

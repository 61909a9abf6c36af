#pragma once

#include "client/downloader/parsing/ParseFormula.h"

namespace tarvel::client {

enum JSONContent : int {
    JSON_CONTENT_STRING = 0,
    JSON_CONTENT_JSON = 1,
    JSON_CONTENT_DICT_KEYS = 2,
};

enum JSONParseRuleType : int {
    JSON_PARSE_RULE_TYPE_DICT_KEY = 0,
    JSON_PARSE_RULE_TYPE_ALL_ITEMS = 1,
    JSON_PARSE_RULE_TYPE_INDEXED_ITEM = 2,
};

// One step of a JSON formula's walk.
struct JSONParseRule {
    JSONParseRuleType type = JSON_PARSE_RULE_TYPE_ALL_ITEMS;
    StringMatch key = {};  // for JSON_PARSE_RULE_TYPE_DICT_KEY
    int64_t index = 0;     // for JSON_PARSE_RULE_TYPE_INDEXED_ITEM

    static JSONParseRule Key(std::string key) {
        return {JSON_PARSE_RULE_TYPE_DICT_KEY, StringMatch::Fixed(std::move(key))};
    }
    static JSONParseRule AllItems() { return {}; }
    static JSONParseRule Item(int64_t index) { return {JSON_PARSE_RULE_TYPE_INDEXED_ITEM, {}, index}; }

    JsonValue ToJson() const;
    static JSONParseRule FromJson(const JsonValue& value);
    bool operator==(const JSONParseRule&) const = default;
};

std::string RenderJSONParseRule(const JSONParseRule& rule);

// A formula that walks a JSON document by rules and takes the values, the JSON or the keys that it reaches.
class ParseFormulaJSON : public Serialisable<ParseFormulaJSON, SERIALISABLE_TYPE_PARSE_FORMULA_JSON, 2, ParseFormula> {
public:
    explicit ParseFormulaJSON(std::vector<JSONParseRule> parse_rules = {JSONParseRule::Key("posts")},
                              JSONContent content_to_fetch = JSON_CONTENT_STRING, StringMatch string_match = {},
                              StringConverter string_converter = MakeDefaultConverter());

    bool ParsesSeparatedContent() const override { return content_to_fetch_ == JSON_CONTENT_JSON; }
    std::string ToPrettyString() const override;
    std::string ToPrettyMultilineString() const override;

    auto ToTuple() const { return std::tie(parse_rules_, content_to_fetch_, string_match_, string_converter_); }

protected:
    void FindRawTexts(const ParsingContext& context, const std::string& text, RawTexts& found) const override;

    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    std::vector<JSONParseRule> parse_rules_;
    JSONContent content_to_fetch_;
};

}  // namespace tarvel::client

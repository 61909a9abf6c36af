#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/parsing/HtmlDocument.h"
#include "client/downloader/parsing/StringMatch.h"
#include "client/downloader/parsing/TextMap.h"

namespace tarvel::client {

enum HTMLRuleType : int {
    HTML_RULE_TYPE_DESCENDING = 0,
    HTML_RULE_TYPE_ASCENDING = 1,
};

// One step of an HTML formula's walk through the tag tree. A copyable value.
//
//     ParseRuleHTML({.tag_name = "div", .tag_attributes = {{"class", "thumb"}}})
class ParseRuleHTML : public Serialisable<ParseRuleHTML, SERIALISABLE_TYPE_PARSE_RULE_HTML, 2> {
public:
    struct Fields {
        HTMLRuleType rule_type = HTML_RULE_TYPE_DESCENDING;
        std::optional<std::string> tag_name = "a";  // std::nullopt: any tag
        TextMap tag_attributes = {};                // descending
        std::optional<int64_t> tag_index = {};      // descending; std::nullopt: all found tags
        int64_t tag_depth = 1;                      // ascending
        bool should_test_tag_string = false;
        StringMatch tag_string_string_match = {};

        bool operator==(const Fields&) const = default;
    };

    ParseRuleHTML();
    explicit ParseRuleHTML(Fields fields) : fields_(std::move(fields)) {}

    // The nodes that the rule leads to from each of `nodes` in turn. Throws ParseException when there are absurdly
    // many, as nested input nodes can cause.
    std::vector<HtmlDocument::Node> GetNodes(const HtmlDocument& document,
                                             const std::vector<HtmlDocument::Node>& nodes) const;

    std::string ToString() const;
    const Fields& ToTuple() const { return fields_; }

    bool operator==(const ParseRuleHTML& other) const { return fields_ == other.fields_; }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    bool Fits(const HtmlDocument& document, HtmlDocument::Node node) const;

    Fields fields_;
    // Other clients store null for the fields that a rule's type does not use. Writing back what was read keeps the
    // serialised text of a shared parser the same.
    bool attributes_are_null_ = false;
    bool depth_is_null_ = false;
};

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::ParseRuleHTML> : tarvel::StoredByValue<tarvel::client::ParseRuleHTML> {};

#pragma once

#include "client/downloader/parsing/ParseFormula.h"
#include "client/downloader/parsing/ParseRuleHTML.h"

namespace tarvel::client {

enum HTMLContent : int {
    HTML_CONTENT_ATTRIBUTE = 0,
    HTML_CONTENT_STRING = 1,
    HTML_CONTENT_HTML = 2,
};

// A formula that walks an HTML page by tag rules and takes an attribute, the text or the markup of the tags it reaches.
class ParseFormulaHTML : public Serialisable<ParseFormulaHTML, SERIALISABLE_TYPE_PARSE_FORMULA_HTML, 6, ParseFormula> {
public:
    explicit ParseFormulaHTML(std::vector<ParseRuleHTML> tag_rules = {ParseRuleHTML()},
                              HTMLContent content_to_fetch = HTML_CONTENT_ATTRIBUTE,
                              std::string attribute_to_fetch = "href", StringMatch string_match = {},
                              StringConverter string_converter = MakeDefaultConverter());

    bool ParsesSeparatedContent() const override { return content_to_fetch_ == HTML_CONTENT_HTML; }
    std::string ToPrettyString() const override;
    std::string ToPrettyMultilineString() const override;

    auto ToTuple() const {
        return std::tie(tag_rules_, content_to_fetch_, attribute_to_fetch_, string_match_, string_converter_);
    }

protected:
    void FindRawTexts(const ParsingContext& context, const std::string& text, RawTexts& found) const override;

    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    std::vector<ParseRuleHTML> tag_rules_;
    HTMLContent content_to_fetch_;
    std::string attribute_to_fetch_;
};

}  // namespace tarvel::client

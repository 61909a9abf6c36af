#pragma once

#include <array>
#include <string>

#include "client/downloader/parsing/ParseFormula.h"
#include "client/downloader/parsing/ParseResults.h"

namespace tarvel::client {

enum ContentParserSortType : int {
    CONTENT_PARSER_SORT_TYPE_NONE = 0,
    CONTENT_PARSER_SORT_TYPE_LEXICOGRAPHIC = 1,
    CONTENT_PARSER_SORT_TYPE_HUMAN_SORT = 2,
};

// Runs one formula and labels its results as one kind of content. A copyable value; const operations are thread-safe.
//
//     ContentParser("creators", TagContent{"creator"}, formula)
class ContentParser : public Serialisable<ContentParser, SERIALISABLE_TYPE_CONTENT_PARSER, 4> {
public:
    explicit ContentParser(std::string name = {}, AdditionalInfo additional_info = TagContent{},
                           ParseFormulaPtr formula = MakeDefaultParseFormula(),
                           ContentParserSortType sort_type = CONTENT_PARSER_SORT_TYPE_NONE, bool sort_asc = false);

    // Throws ParseException for a document that the formula cannot read. A veto parser has no results; it throws
    // VetoException, with its name as the text, when it fires.
    ParseResults Parse(const ParsingContext& context, const std::string& text) const;
    std::string ParsePretty(const ParsingContext& context, const std::string& text) const;

    const std::string& GetName() const { return content_->name; }
    void SetName(std::string name);
    ContentType GetContentType() const { return content_->GetContentType(); }
    const AdditionalInfo& GetAdditionalInfo() const { return content_->additional_info; }
    ParsableContents GetParsableContent() const { return {*content_}; }

    std::array<std::string, 3> ToPrettyStrings() const;  // name, "content", a summary
    auto ToTuple() const {
        return std::tie(content_->name, content_->additional_info, formula_, sort_type_, sort_asc_);
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    void Sort(std::vector<ParsedValue>& values) const;

    std::shared_ptr<const ParsableContent> content_;  // shared with every result
    ParseFormulaPtr formula_;
    ContentParserSortType sort_type_;
    bool sort_asc_;
};

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::ContentParser> : tarvel::StoredByValue<tarvel::client::ContentParser> {};

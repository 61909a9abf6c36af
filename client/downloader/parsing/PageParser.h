#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "client/downloader/parsing/ContentParser.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

class PageParser;
using PageParserPtr = std::shared_ptr<const PageParser>;

// The formula cuts a page into posts; the parser parses each of them.
using SubPageParser = std::pair<ParseFormulaPtr, PageParserPtr>;

// Turns a downloaded page into one list of results for each file or post on it.
//
// It has no lock. Const operations are thread-safe; to change a parser that others may be using, change a copy. Copies
// are cheap, since they share their immutable formulae.
class PageParser : public SerialisableNamed<PageParser, SERIALISABLE_TYPE_PAGE_PARSER, 2> {
public:
    struct Fields {
        Bytes parser_key = GenerateKey();
        StringConverter string_converter = {};  // applied to the whole page first
        std::vector<SubPageParser> sub_page_parsers = {};
        std::vector<ContentParser> content_parsers = {};
        std::vector<std::string> example_urls = {};
        ParsingContext example_parsing_context = {{"url", "https://example.com/posts/index.php?id=123456"}};
    };

    explicit PageParser(std::string name);
    PageParser(std::string name, Fields fields);

    // With sub-page parsers there is one list for each post, which ends with the results of the whole page. Without,
    // there is one list, or none when nothing was found. Throws ParseException, and VetoException for a veto of the
    // whole page; a veto in a post only drops that post.
    AllParseResults Parse(const ParsingContext& context, const std::string& text) const;
    std::string ParsePretty(const ParsingContext& context, const std::string& text) const;

    ParsableContents GetParsableContent() const;
    std::set<std::string> GetNamespaces() const;
    // Whether it produces URLs, and all of them lead to further gallery pages.
    bool CanOnlyGenerateGalleryURLs() const;
    std::string GetSafeSummary() const;

    auto GetContentParsers() const { return std::tie(fields_.sub_page_parsers, fields_.content_parsers); }
    const StringConverter& GetStringConverter() const { return fields_.string_converter; }
    const std::vector<std::string>& GetExampleURLs() const { return fields_.example_urls; }
    void SetExampleURLs(std::vector<std::string> urls) { fields_.example_urls = std::move(urls); }
    const ParsingContext& GetExampleParsingContext() const { return fields_.example_parsing_context; }
    void SetExampleParsingContext(ParsingContext context) { fields_.example_parsing_context = std::move(context); }
    const Bytes& GetParserKey() const { return fields_.parser_key; }
    void SetParserKey(Bytes key) { fields_.parser_key = std::move(key); }
    void RegenerateParserKey() { fields_.parser_key = GenerateKey(); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    AllParseResults ParseConverted(const ParsingContext& context, const std::string& text) const;

    Fields fields_;
};

}  // namespace tarvel::client

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/downloader/parsing/StringConverter.h"
#include "client/downloader/parsing/StringMatch.h"
#include "client/downloader/parsing/TextMap.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

// A parser of JSON got something else, such as the page of a login.
TARVEL_EXCEPTION(NotJSONException, ParseException);

// What the caller knows about a document: "url", perhaps "folder_url" (see ResolveLink), and "post_url" or
// "gallery_url".
using ParsingContext = TextMap;

// Pulls a list of strings out of a document. Each subclass finds raw strings in its own way; this base class strips
// their line breaks, drops those that fail the match, and converts the rest.
//
// A formula is immutable once built, so any number of parsers and threads may share it.
class ParseFormula : public SerialisableBase {
public:
    // Throws ParseException when the document is not the HTML or JSON that the formula needs.
    std::vector<ParsedValue> Parse(const ParsingContext& context, const std::string& text) const;
    // The same without the results that are bytes.
    std::vector<std::string> ParseTexts(const ParsingContext& context, const std::string& text) const;
    // The results as a listing for the test panels.
    std::string ParsePretty(const ParsingContext& context, const std::string& text) const;

    // Whether each result is itself an HTML or JSON document.
    virtual bool ParsesSeparatedContent() const { return false; }

    virtual std::string ToPrettyString() const = 0;
    virtual std::string ToPrettyMultilineString() const = 0;

    const StringMatch& GetStringMatch() const { return string_match_; }
    const StringConverter& GetStringConverter() const { return string_converter_; }

    static StringConverter MakeDefaultConverter() { return StringConverter({}, "parsed information"); }

protected:
    ParseFormula(StringMatch string_match, StringConverter string_converter)
        : string_match_(std::move(string_match)), string_converter_(std::move(string_converter)) {}

    // Collects strings, and throws ParseException once they take more than MAX_PARSED_SIZE together.
    class RawTexts {
    public:
        void Add(std::string text);
        std::vector<std::string>& Get() { return texts_; }

    private:
        std::vector<std::string> texts_;
        size_t size_ = 0;
    };

    virtual void FindRawTexts(const ParsingContext& context, const std::string& text, RawTexts& found) const = 0;

    // The header, then the given steps and the converter's, each on its own line.
    std::string DescribeSteps(std::string_view header, std::vector<std::string> steps) const;

    StringMatch string_match_;
    StringConverter string_converter_;
};

using ParseFormulaPtr = std::shared_ptr<const ParseFormula>;

// A default HTML formula: the "href" of every "a" tag.
ParseFormulaPtr MakeDefaultParseFormula();

}  // namespace tarvel::client

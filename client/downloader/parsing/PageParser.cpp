#include "client/downloader/parsing/PageParser.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/URLs.h"
#include "client/downloader/parsing/ParsingCache.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Every post gets a copy of the page's own results, which a hostile page could multiply without limit.
constexpr size_t MAX_RESULTS_SIZE = 4 * MAX_PARSED_SIZE;

size_t GetSize(const ParseResults& results) {
    size_t size = 0;
    for (const ParseResult& result : results) {
        size += sizeof result + std::visit([](const auto& value) { return value.size(); }, result.value);
    }
    return size;
}

}  // namespace

PageParser::PageParser(std::string name) : Serialisable(std::move(name)) {}

PageParser::PageParser(std::string name, Fields fields) : Serialisable(std::move(name)), fields_(std::move(fields)) {}

AllParseResults PageParser::Parse(const ParsingContext& context, const std::string& text) const {
    std::optional<std::string> converted;
    try {
        if (fields_.string_converter.MakesChanges()) converted = fields_.string_converter.ConvertToText(text);
    } catch (const StringConvertException& error) {
        throw ParseException(error.what());
    }
    const LargePage page(text);
    try {
        return ParseConverted(context, converted ? *converted : text);
    } catch (const NotJSONException& error) {
        throw NotJSONException(fmt::format("Page Parser {}: {}", name_, error.what()));
    } catch (const ParseException& error) {
        throw ParseException(fmt::format("Page Parser {}: {}", name_, error.what()));
    }
}

AllParseResults PageParser::ParseConverted(const ParsingContext& context, const std::string& text) const {
    ParseResults page_results;
    for (const ContentParser& parser : fields_.content_parsers) {
        std::ranges::move(parser.Parse(context, text), std::back_inserter(page_results));
    }

    AllParseResults all_results;
    if (fields_.sub_page_parsers.empty()) {
        if (!page_results.empty()) all_results.push_back(std::move(page_results));
        return all_results;
    }

    std::vector<SubPageParser> sub_page_parsers = fields_.sub_page_parsers;
    StableSort(sub_page_parsers,
               [](const SubPageParser& a, const SubPageParser& b) { return a.second->name_ < b.second->name_; });
    size_t size = 0;
    for (const auto& [formula, parser] : sub_page_parsers) {
        for (const std::string& post : formula->ParseTexts(context, text)) {
            AllParseResults post_results;
            try {
                post_results = parser->Parse(context, post);
            } catch (const VetoException&) {
                continue;
            }
            for (ParseResults& results : post_results) {
                results.insert(results.end(), page_results.begin(), page_results.end());
                size += GetSize(results);
                if (size > MAX_RESULTS_SIZE) throw ParseException("The page's results are too large!");
                all_results.push_back(std::move(results));
            }
        }
    }
    return all_results;
}

std::string PageParser::ParsePretty(const ParsingContext& context, const std::string& text) const {
    std::vector<std::string> groups;
    try {
        for (const ParseResults& results : Parse(context, text)) {
            std::vector<std::string> lines;
            for (const ParseResult& result : results) lines.push_back(ConvertParseResultToPrettyString(result));
            groups.push_back(JoinTexts(lines, "\n"));
        }
    } catch (const VetoException& veto) {
        groups = {fmt::format("veto: {}", veto.what())};
    }
    return fmt::format("*** {} RESULTS BEGIN ***\n\n{}\n\n*** RESULTS END ***", ToHumanInt(std::ssize(groups)),
                       JoinTexts(groups, "\n\n*** SEPARATE FILE RESULTS BREAK ***\n\n"));
}

ParsableContents PageParser::GetParsableContent() const {
    ParsableContents contents;
    for (const auto& [formula, parser] : fields_.sub_page_parsers) {
        MergeParsableContent(contents, parser->GetParsableContent());
    }
    for (const ContentParser& parser : fields_.content_parsers) {
        MergeParsableContent(contents, parser.GetParsableContent());
    }
    return contents;
}

std::set<std::string> PageParser::GetNamespaces() const {
    return GetNamespacesFromParsableContent(GetParsableContent());
}

bool PageParser::CanOnlyGenerateGalleryURLs() const {
    bool gives_urls = false;
    for (const ParsableContent& content : GetParsableContent()) {
        const auto* url = std::get_if<URLContent>(&content.additional_info);
        if (!url) continue;
        if (url->url_type != URL_TYPE_NEXT && url->url_type != URL_TYPE_GALLERY) return false;
        gives_urls = true;
    }
    return gives_urls;
}

std::string PageParser::GetSafeSummary() const {
    std::set<std::string> domains;
    for (const std::string& url : fields_.example_urls) {
        try {
            domains.insert(ConvertURLIntoDomain(url));
        } catch (const URLClassException&) {
            // An example that is not a URL names no site.
        }
    }
    return fmt::format("Parser \"{}\" - {}", name_, JoinTexts(domains, ", "));
}

JsonValue PageParser::GetSerialisableInfo() const {
    return ToJsonList(name_, fields_.parser_key, fields_.string_converter, fields_.sub_page_parsers,
                      ToSerialisableListTuple(fields_.content_parsers), fields_.example_urls,
                      fields_.example_parsing_context);
}

void PageParser::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue content_parsers;
    ReadJsonList(info, name_, fields_.parser_key, fields_.string_converter, fields_.sub_page_parsers, content_parsers,
                 fields_.example_urls, fields_.example_parsing_context);
    fields_.content_parsers = FromSerialisableListTuple<ContentParser>(content_parsers);
}

std::pair<int, JsonValue> PageParser::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    JsonList info = AsList(old_info);
    info.push_back(ToJson(Fields().example_parsing_context));
    return {2, std::move(info)};
}

}  // namespace tarvel::client

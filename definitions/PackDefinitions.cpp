// pack_definitions SOURCE_FOLDER TARGET_FOLDER KIND/NAME...
// Packs each SOURCE_FOLDER/KIND/NAME.json into TARGET_FOLDER/KIND/NAME.png. The build runs it; see README.md.

#include <filesystem>
#include <fstream>
#include <sstream>

#include <fmt/format.h>
#include <openssl/sha.h>

#include "client/core/stored/PNGObjects.h"
#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/downloader/domains/URLClass.h"
#include "client/downloader/network/LoginScriptDomain.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/ParseFormulaCompound.h"
#include "client/downloader/parsing/ParseFormulaContextVariable.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/downloader/parsing/SimpleDownloaderParsingFormula.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel::client {
namespace {

bool Has(const JsonValue& source, std::string_view key) {
    return AsMap(source).contains(key);
}

std::string Text(const JsonValue& source, std::string_view key) {
    return FromJson<std::string>(At(source, key));
}

template <class T>
T Optional(const JsonValue& source, std::string_view key) {
    return Has(source, key) ? FromJson<T>(At(source, key)) : T();
}

// Reads each element of an optional list.
template <class Read>
auto ReadEach(const JsonValue& source, std::string_view key, const Read& read) {
    std::vector<decltype(read(source))> results;
    for (const JsonValue& element : Optional<std::vector<JsonValue>>(source, key)) results.push_back(read(element));
    return results;
}

template <class T>
T Choose(const std::string& word, const std::map<std::string, T>& choices) {
    if (!choices.contains(word)) throw SerialisationException(fmt::format("Unknown word \"{}\"!", word));
    return choices.at(word);
}

Bytes MakeKey(const JsonValue& source) {
    const Bytes name(Text(source, "name"));
    unsigned char digest[SHA256_DIGEST_LENGTH];
    return Bytes(SHA256(name.udata(), name.size(), digest), sizeof digest);
}

// A string matches itself. An object matches its "regex", or anything, and may have an "example".
StringMatch ReadMatch(const JsonValue& source) {
    if (source.is_string()) return StringMatch::Fixed(FromJson<std::string>(source));
    if (Has(source, "regex")) return StringMatch::Pattern(Text(source, "regex"), Text(source, "example"));
    return Has(source, "example") ? StringMatch({.example_string = Text(source, "example")}) : StringMatch();
}

// {"replace": [regex, replacement]}, {"prepend": text}, {"add": number}, {"decode": encoding} or {"date": phrase in
// UTC}.
StringTransformation ReadStep(const JsonValue& source) {
    if (Has(source, "prepend")) return {STRING_TRANSFORMATION_PREPEND_TEXT, Text(source, "prepend")};
    if (Has(source, "add")) return {STRING_TRANSFORMATION_INTEGER_ADDITION, FromJson<int64_t>(At(source, "add"))};
    if (Has(source, "decode")) return {STRING_TRANSFORMATION_DECODE, Text(source, "decode")};
    if (Has(source, "date")) return {STRING_TRANSFORMATION_DATE_DECODE, DateDecoding{Text(source, "date")}};
    RegexSubstitution substitution;
    ReadJsonList(At(source, "replace"), substitution.pattern, substitution.replacement);
    return {STRING_TRANSFORMATION_REGEX_SUB, substitution};
}

// {"tag": name, "attributes": {name: value}} descends, {"up_to": name} ascends.
ParseRuleHTML ReadHTMLRule(const JsonValue& source) {
    if (Has(source, "tag")) {
        return ParseRuleHTML(
            {.tag_name = Text(source, "tag"), .tag_attributes = Optional<TextMap>(source, "attributes")});
    }
    return ParseRuleHTML({.rule_type = HTML_RULE_TYPE_ASCENDING, .tag_name = Text(source, "up_to")});
}

// An index, "*" for all items, or a match on the key.
JSONParseRule ReadJSONRule(const JsonValue& source) {
    if (source.is_number()) return JSONParseRule::Item(FromJson<int64_t>(source));
    if (source == "*") return JSONParseRule::AllItems();
    return {JSON_PARSE_RULE_TYPE_DICT_KEY, ReadMatch(source)};
}

// "html" rules with an "attribute", "json" rules, a context "variable", or "compound" formulae with a "phrase". Each
// may have a "match" and a list of steps to "convert" by. "whole" takes the markup or JSON of what the rules find.
// "nullable" leaves out a JSON null, which would be read as "None".
ParseFormulaPtr ReadFormula(const JsonValue& source) {
    const bool whole = Optional<bool>(source, "whole");
    StringMatch match;
    if (Has(source, "match")) match = ReadMatch(At(source, "match"));
    if (Optional<bool>(source, "nullable")) match = StringMatch::Pattern("^(?!None$)", "text");
    const StringConverter converter(ReadEach(source, "convert", ReadStep), "parsed information");
    if (Has(source, "html")) {
        return std::make_shared<ParseFormulaHTML>(ReadEach(source, "html", ReadHTMLRule),
                                                  whole                      ? HTML_CONTENT_HTML
                                                  : Has(source, "attribute") ? HTML_CONTENT_ATTRIBUTE
                                                                             : HTML_CONTENT_STRING,
                                                  Optional<std::string>(source, "attribute"), match, converter);
    }
    if (Has(source, "json")) {
        return std::make_shared<ParseFormulaJSON>(ReadEach(source, "json", ReadJSONRule),
                                                  whole ? JSON_CONTENT_JSON : JSON_CONTENT_STRING, match, converter);
    }
    if (Has(source, "variable")) {
        return std::make_shared<ParseFormulaContextVariable>(Text(source, "variable"), match, converter);
    }
    return std::make_shared<ParseFormulaCompound>(ReadEach(source, "compound", ReadFormula), Text(source, "phrase"),
                                                  match, converter);
}

AdditionalInfo ReadAdditionalInfo(const JsonValue& source) {
    if (Has(source, "tags")) return TagContent{Text(source, "tags")};
    if (Has(source, "hash")) return HashContent{Text(source, "hash")};
    if (Has(source, "time")) return TimestampContent{};
    if (Has(source, "title")) return TitleContent{FromJson<int64_t>(At(source, "title"))};
    if (Has(source, "veto_unless")) return VetoContent{false, ReadMatch(At(source, "veto_unless"))};
    if (Has(source, "set_variable")) return VariableContent{Text(source, "set_variable")};
    const auto url_type = Choose<URLType>(
        Text(source, "url"), {{"desired", URL_TYPE_DESIRED}, {"source", URL_TYPE_SOURCE}, {"next", URL_TYPE_NEXT}});
    return Has(source, "priority") ? URLContent{url_type, FromJson<int64_t>(At(source, "priority"))}
                                   : URLContent{url_type};
}

// One object holds the name, the kind of content and the formula.
ContentParser ReadContentParser(const JsonValue& source) {
    return ContentParser(Text(source, "name"), ReadAdditionalInfo(source), ReadFormula(source));
}

// "split" is the formula that cuts the page, which the steps of "convert" change first, into the parts that "posts"
// parses.
std::shared_ptr<PageParser> ReadPageParser(const JsonValue& source) {
    PageParser::Fields fields{.parser_key = MakeKey(source),
                              .string_converter = StringConverter(ReadEach(source, "convert", ReadStep)),
                              .content_parsers = ReadEach(source, "content", ReadContentParser),
                              .example_urls = Optional<std::vector<std::string>>(source, "examples")};
    if (!fields.example_urls.empty()) fields.example_parsing_context = {{"url", fields.example_urls.front()}};
    if (Has(source, "posts")) {
        fields.sub_page_parsers.emplace_back(ReadFormula(At(source, "split")), ReadPageParser(At(source, "posts")));
    }
    return std::make_shared<PageParser>(Text(source, "name"), std::move(fields));
}

SerialisablePtr ReadSimpleFormula(const JsonValue& source) {
    return std::make_shared<SimpleDownloaderParsingFormula>(Text(source, "name"), ReadFormula(At(source, "formula")));
}

SerialisablePtr ReadGUG(const JsonValue& source) {
    auto gug = std::make_shared<GalleryURLGenerator>(Text(source, "name"));
    gug->gug_key = MakeKey(source);
    gug->url_template = Text(source, "url");
    gug->replacement_phrase = "%terms%";
    gug->search_terms_separator = Text(source, "separator");
    gug->initial_search_text = Text(source, "prompt");
    gug->example_search_text = Text(source, "example");
    return gug;
}

// A match. With a "default", URLs may leave the component out.
URLClass::Component ReadComponent(const JsonValue& source) {
    URLClass::Component component{ReadMatch(source), std::nullopt};
    if (source.is_object() && Has(source, "default")) component.default_value = Text(source, "default");
    return component;
}

// "api" holds the steps that make the API URL. "many_files" is for posts that may hold several. "next_page" names the
// parameter that counts, and by how much, on sites whose answers do not tell the next page.
SerialisablePtr ReadURLClass(const JsonValue& source) {
    auto url_class = std::make_shared<URLClass>(Text(source, "name"));
    url_class->url_class_key = MakeKey(source);
    url_class->url_type = Choose<URLType>(Text(source, "type"), {{"post", URL_TYPE_POST},
                                                                 {"file", URL_TYPE_FILE},
                                                                 {"gallery", URL_TYPE_GALLERY},
                                                                 {"watchable", URL_TYPE_WATCHABLE}});
    url_class->netloc = Text(source, "host");
    url_class->match_subdomains = url_class->keep_matched_subdomains = Optional<bool>(source, "subdomains");
    url_class->path_components = ReadEach(source, "path", ReadComponent);
    url_class->parameters.clear();
    for (const auto& [key, match] : Optional<std::map<std::string, JsonValue>>(source, "parameters")) {
        url_class->parameters.emplace_back(key, ReadComponent(match));
    }
    url_class->should_be_associated_with_files = Optional<bool>(source, "associate");
    url_class->can_produce_multiple_files = Optional<bool>(source, "many_files");
    if (Has(source, "next_page")) {
        url_class->gallery_index_type = GALLERY_INDEX_TYPE_PARAMETER;
        url_class->gallery_index_identifier = Text(At(source, "next_page"), "parameter");
        url_class->gallery_index_delta = FromJson<int64_t>(At(At(source, "next_page"), "step"));
    }
    url_class->example_url = Text(source, "example");
    url_class->api_lookup_converter = StringConverter(ReadEach(source, "api", ReadStep), url_class->example_url);
    url_class->Test(url_class->example_url);
    return url_class;
}

// "credentials" and "variables" map to argument names.
LoginStep ReadLoginStep(const JsonValue& source) {
    LoginStep step(Text(source, "name"), "https", Text(source, "method"), std::nullopt, Text(source, "path"));
    step.SetComplicatedVariables({.required_credentials = Optional<TextMap>(source, "credentials"),
                                  .static_args = Optional<TextMap>(source, "arguments"),
                                  .temp_args = Optional<TextMap>(source, "variables"),
                                  .content_parsers = ReadEach(source, "content", ReadContentParser)});
    return step;
}

// "cookie" matches the name of the cookie that proves the login. No default login is needed for downloading.
SerialisablePtr ReadLoginScript(const JsonValue& source) {
    LoginScriptDomain::Fields fields{
        .login_script_key = MakeKey(source),
        .required_cookies = {{ReadMatch(At(source, "cookie")), StringMatch()}},
        .login_steps = ReadEach(source, "steps", ReadLoginStep),
        .example_domains = {{Text(source, "domain"), LOGIN_ACCESS_TYPE_USER_PREFS_ONLY, Text(source, "access_text")}}};
    for (const auto& [name, type] : Optional<TextMap>(source, "credentials")) {
        fields.credential_definitions.emplace_back(
            name, Choose<CredentialType>(type, {{"normal", CREDENTIAL_TYPE_TEXT}, {"hidden", CREDENTIAL_TYPE_PASS}}));
    }
    auto script = std::make_shared<LoginScriptDomain>(Text(source, "name"), std::move(fields));
    script->CheckIsValid();
    return script;
}

// A definition that is "like" an earlier one of the file has the fields of that one which it lacks itself.
JsonList Complete(const JsonList& definitions) {
    std::map<std::string, JsonMap> complete;
    JsonList results;
    for (const JsonValue& definition : definitions) {
        JsonMap fields = Has(definition, "like") ? complete.at(Text(definition, "like")) : JsonMap();
        for (const auto& [key, value] : AsMap(definition)) fields[key] = value;
        results.push_back(complete[Text(definition, "name")] = std::move(fields));
    }
    return results;
}

// A definition with "hosts" stands for one for each, with the host's name in place of "%host%".
JsonList MakeForEachHost(const JsonValue& definition) {
    if (!Has(definition, "hosts")) return {definition};
    JsonList copies;
    for (const std::string& host : Optional<std::vector<std::string>>(definition, "hosts")) {
        copies.push_back(ParseJson(Regex("%host%").ReplaceAll(DumpJson(definition), host)));
    }
    return copies;
}

void Pack(const std::filesystem::path& source, const std::filesystem::path& target) {
    const auto read = Choose<std::function<SerialisablePtr(const JsonValue&)>>(
        source.parent_path().filename(), {{"gugs", ReadGUG},
                                          {"login_scripts", ReadLoginScript},
                                          {"parsers", ReadPageParser},
                                          {"simple_downloader_formulae", ReadSimpleFormula},
                                          {"url_classes", ReadURLClass}});
    std::ostringstream text;
    text << std::ifstream(source).rdbuf();
    SerialisableList objects;
    for (const JsonValue& definition : Complete(AsList(ParseJson(text.str())))) {
        for (const JsonValue& copy : MakeForEachHost(definition)) objects.Add(read(copy));
    }
    const Bytes payload = objects.DumpToNetworkBytes();
    std::filesystem::create_directories(target.parent_path());
    DumpToPng(512, payload, source.stem(), GetPayloadDescription(GetPayloadTypeString(objects), payload), "", target);
}

}  // namespace
}  // namespace tarvel::client

int main(int argc, char** argv) {
    for (int i = 3; i < argc; ++i) {
        const std::string source = fmt::format("{}/{}.json", argv[1], argv[i]);
        try {
            tarvel::client::Pack(source, fmt::format("{}/{}.png", argv[2], argv[i]));
        } catch (const std::exception& error) {
            fmt::print(stderr, "{}: {}\n", source, error.what());
            return 1;
        }
    }
}

#include "client/downloader/network/DefaultScripts.h"

#include "client/core/stored/DefaultObjects.h"
#include "client/downloader/network/LoginScriptDomain.h"
#include "client/downloader/network/ParseNodeContentLink.h"
#include "client/downloader/network/ParseRootFileLookup.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "foundation/base/model/Constants.h"

namespace tarvel::client {

namespace {

// A row holds version 1 of a script: URL, method, identifier type, its encoding and argument, static arguments,
// children.
StoredObject MakeRow(std::string name, JsonValue info) {
    return {SERIALISABLE_TYPE_PARSE_ROOT_FILE_LOOKUP, std::move(name), 1, std::move(info)};
}

// SHA-1 is the only hash that MediaWiki knows.
StoredObject MakeCommonsLookup() {
    using Rule = JSONParseRule;
    const StringConverter remove_prefix({{STRING_TRANSFORMATION_REGEX_SUB, RegexSubstitution{"^[^:]*:", ""}}},
                                        "Category:Lighthouses");
    const auto categories =
        std::make_shared<ParseFormulaJSON>(std::vector{Rule::Key("query"), Rule::Key("pages"), Rule::AllItems(),
                                                       Rule::Key("categories"), Rule::AllItems(), Rule::Key("title")},
                                           JSON_CONTENT_STRING, StringMatch(), remove_prefix);
    const TextMap arguments{{"action", "query"}, {"generator", "allimages"}, {"prop", "categories"},
                            {"cllimit", "max"},  {"clshow", "!hidden"},      {"format", "json"}};
    return MakeRow(
        "wikimedia commons sha1",
        ToJsonList("https://commons.wikimedia.org/w/api.php", GET, FILE_IDENTIFIER_TYPE_SHA1, ENCODING_HEX, "gaisha1",
                   arguments, LookupNodes{ContentParser("categories", TagContent{}, categories)}));
}

// A pattern to copy for a reverse image search: upload the file, follow the best match, and read its tags.
StoredObject MakeUploadLookup() {
    const auto best_match = std::make_shared<ParseFormulaHTML>(
        std::vector{ParseRuleHTML({.tag_name = "a", .tag_attributes = {{"class", "match"}}, .tag_index = 0})});
    const auto tags = std::make_shared<ParseFormulaHTML>(
        std::vector{ParseRuleHTML({.tag_name = "li", .tag_attributes = {{"class", "tag"}}})}, HTML_CONTENT_STRING, "");
    const auto link = std::make_shared<const ParseNodeContentLink>(
        "best match", best_match, LookupNodes{ContentParser("tags", TagContent{}, tags)});
    return MakeRow("example: search by uploading the file",
                   ToJsonList("https://lookup.example.com/search", POST, FILE_IDENTIFIER_TYPE_FILE, ENCODING_RAW,
                              "file", TextMap(), LookupNodes{link}));
}

}  // namespace

std::vector<LoginScriptPtr> GetDefaultLoginScripts() {
    std::vector<LoginScriptPtr> scripts;
    for (const SerialisablePtr& object : GetDefaultObjectsFromPNGs(
             GetInstallation().static_dir / "default" / "login_scripts", {SERIALISABLE_TYPE_LOGIN_SCRIPT_DOMAIN})) {
        scripts.push_back(ExpectSerialisable<LoginScriptDomain>(object));
    }
    return scripts;
}

void SetDefaultLoginManagerScripts(NetworkLoginManager& manager) {
    manager.SetLoginScripts(GetDefaultLoginScripts());
}

std::vector<StoredObject> GetDefaultScriptRows() {
    return {MakeCommonsLookup(), MakeUploadLookup()};
}

}  // namespace tarvel::client

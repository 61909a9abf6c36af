#include <fmt/format.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/network/DefaultScripts.h"
#include "client/downloader/network/ParseNodeContentLink.h"
#include "client/gui/editors/parsers/EditCompoundFormulaPanel.h"
#include "client/gui/editors/parsers/EditContentParserPanel.h"
#include "client/gui/editors/parsers/EditContextVariableFormulaPanel.h"
#include "client/gui/editors/parsers/EditHTMLFormulaPanel.h"
#include "client/gui/editors/parsers/EditHTMLTagRulePanel.h"
#include "client/gui/editors/parsers/EditJSONFormulaPanel.h"
#include "client/gui/editors/parsers/EditPageParserPanel.h"
#include "client/gui/editors/parsers/EditParseNodeContentLinkPanel.h"
#include "client/gui/editors/parsers/EditParsingScriptFileLookupPanel.h"
#include "client/gui/editors/sites/EditGUGPanel.h"
#include "client/gui/editors/sites/EditLoginScriptPanel.h"
#include "client/gui/editors/sites/EditLoginStepPanel.h"
#include "client/gui/editors/sites/EditNGUGPanel.h"
#include "client/gui/editors/sites/EditURLClassPanel.h"
#include "client/gui/editors/sites/LoginCredentialPanels.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/client/gui/editors/EditorSteps.h"

namespace tarvel::client {
namespace {

using namespace test;

// ---- definitions that use every field, and whose lists are not in sorted order

const StringMatch MATCH({STRING_MATCH_REGEX, "^é\\d+", 2, 9, "é12"});
const StringConverter CONVERTER({{STRING_TRANSFORMATION_APPEND_TEXT, ".json"}}, "example");

ParseFormulaPtr MakeFullFormula() {
    const std::vector<ParseRuleHTML> html_rules = {
        ParseRuleHTML({.tag_name = std::nullopt, .tag_attributes = {{"z", "1"}, {"a", ""}}, .tag_index = 300}),
        ParseRuleHTML({.rule_type = HTML_RULE_TYPE_ASCENDING,
                       .tag_depth = 3,
                       .should_test_tag_string = true,
                       .tag_string_string_match = MATCH}),
    };
    const std::vector<JSONParseRule> json_rules = {
        {JSON_PARSE_RULE_TYPE_DICT_KEY, MATCH}, JSONParseRule::AllItems(), JSONParseRule::Item(7)};
    const std::vector<ParseFormulaPtr> formulae = {
        std::make_shared<ParseFormulaHTML>(html_rules, HTML_CONTENT_STRING, "", MATCH, CONVERTER),
        std::make_shared<ParseFormulaJSON>(json_rules, JSON_CONTENT_DICT_KEYS, MATCH, CONVERTER),
        std::make_shared<ParseFormulaContextVariable>("post_url", MATCH, CONVERTER),
        std::make_shared<ParseFormulaCompound>(),
    };
    return std::make_shared<ParseFormulaCompound>(formulae, "\\2-\\1", MATCH, CONVERTER);
}

PageParserPtr MakeFullParser() {
    const ParseFormulaPtr formula = MakeDefaultParseFormula();
    return std::make_shared<PageParser>(
        "full", PageParser::Fields{
                    .string_converter = CONVERTER,
                    .sub_page_parsers = {{formula, std::make_shared<PageParser>("z")},
                                         {formula, std::make_shared<PageParser>("a")}},
                    .content_parsers = {ContentParser("z", URLContent{URL_TYPE_NEXT, 120}, MakeFullFormula(),
                                                      CONTENT_PARSER_SORT_TYPE_HUMAN_SORT, true),
                                        ContentParser("same", TagContent{"creator"}),
                                        ContentParser("same", HashContent{"sha512"}),
                                        ContentParser("", TimestampContent{}), ContentParser("title", TitleContent{3}),
                                        ContentParser("gone", VetoContent{false, MATCH})},
                    .example_urls = {"https://z.example.com/", "https://a.example.com/"},
                    .example_parsing_context = {{"url", "u"}, {"post_url", "p"}},
                });
}

URLClassPtr MakeFullURLClass(URLType type) {
    auto url_class = std::make_shared<URLClass>("full");
    url_class->url_type = type;
    url_class->preferred_scheme = "http";
    url_class->match_subdomains = url_class->keep_matched_subdomains = url_class->can_produce_multiple_files = true;
    url_class->path_components.push_back({StringMatch::Flexible(NUMERIC, "1"), "1"});
    url_class->api_lookup_converter = CONVERTER;
    url_class->gallery_index_type = GALLERY_INDEX_TYPE_PATH_COMPONENT;
    url_class->gallery_index_identifier = int64_t{2};
    url_class->gallery_index_delta = 42;
    return url_class;
}

LoginScriptPtr MakeFullLoginScript() {
    const RequiredCookies cookies = {{StringMatch::Fixed("z"), MATCH}, {StringMatch::Fixed("a"), {}}};
    LoginStep form("z form", "http", "GET", "secure", "/login");
    form.SetComplicatedVariables({.content_parsers = {ContentParser("token", VariableContent{"token"}),
                                                      ContentParser("banned", VetoContent{})}});
    LoginStep send("a send", "https", "POST");
    send.SetComplicatedVariables(
        {{{"user", "u"}, {"password", "p"}}, {{"z", "1"}, {"a", "2"}}, {{"token", "t"}}, cookies});
    return std::make_shared<LoginScriptDomain>(
        "full", LoginScriptDomain::Fields{
                    .required_cookies = cookies,
                    .credential_definitions = {LoginCredentialDefinition("user"),
                                               LoginCredentialDefinition("password", CREDENTIAL_TYPE_PASS, MATCH)},
                    .login_steps = {form, send},
                    .example_domains = {{"z.example.com", LOGIN_ACCESS_TYPE_SPECIAL, "some"}, {"a.example.com"}},
                });
}

SerialisablePtr MakeFullLookupScript() {
    const LookupNodes leaves = {ContentParser("z", TagContent{"series"}), ContentParser("a", VetoContent{})};
    return std::make_shared<ParseRootFileLookup>(
        "full",
        ParseRootFileLookup::Fields{
            "https://example.com/",
            POST,
            FILE_IDENTIFIER_TYPE_USER_INPUT,
            CONVERTER,
            "q",
            {{"z", "1"}, {"a", "2"}},
            {std::make_shared<const ParseNodeContentLink>("link", MakeDefaultParseFormula(), leaves), leaves[0]}});
}

// Opens the editor of a definition, and of everything inside it.
class RoundTripTest : public WindowTest {
protected:
    template <class T>
    static std::string Dump(const T& value) {
        return DumpJson(ToJson(value));
    }

    // The first editor of each kind is also shown, which checks its layout. Equal values are checked once.
    template <class Panel, class Value, class... Arguments>
    void Expect(const char* kind, const Value& value, Arguments&&... arguments) {
        if (!checked_.insert(kind + Dump(value)).second) return;
        DialogEdit dialog(main_frame(), kind);
        auto* panel = new Panel(&dialog, std::forward<Arguments>(arguments)...);
        if (shown_.insert(kind).second) {
            ApplyNextDialog([kind](wxDialog& shown) { Screenshot(shown, fmt::format("editor of {}", kind)); });
            EXPECT_EQ(Dump(dialog.Edit(panel).value()), Dump(value)) << kind;
            EXPECT_FALSE(panel->HasChanges()) << kind;
        } else {
            EXPECT_EQ(Dump(panel->GetValue()), Dump(value)) << kind;
        }
    }

    void Check(const ParseFormulaPtr& formula) {
        if (const auto* html = dynamic_cast<const ParseFormulaHTML*>(formula.get())) {
            Expect<EditHTMLFormulaPanel>("html formula", formula, context(), *html, TestContext());
            for (const auto& rule : std::get<0>(html->ToTuple())) Expect<EditHTMLTagRulePanel>("tag rule", rule, rule);
        } else if (const auto* json = dynamic_cast<const ParseFormulaJSON*>(formula.get())) {
            Expect<EditJSONFormulaPanel>("json formula", formula, context(), *json, TestContext());
            for (const auto& rule : std::get<0>(json->ToTuple()))
                Expect<EditJSONParsingRulePanel>("json rule", rule, rule);
        } else if (const auto* compound = dynamic_cast<const ParseFormulaCompound*>(formula.get())) {
            Expect<EditCompoundFormulaPanel>("compound formula", formula, context(), *compound, TestContext());
            for (const auto& part : std::get<0>(compound->ToTuple())) Check(part);
        } else {
            Expect<EditContextVariableFormulaPanel>("variable formula", formula, context(),
                                                    dynamic_cast<const ParseFormulaContextVariable&>(*formula),
                                                    TestContext());
        }
    }

    void Check(const ContentParser& parser) {
        const char* kind = parser.GetContentType() == CONTENT_TYPE_VETO ? "veto" : "content parser";
        Expect<EditContentParserPanel>(
            kind, parser, context(), parser, TestContext(),
            std::vector{CONTENT_TYPE_URLS, CONTENT_TYPE_MAPPINGS, CONTENT_TYPE_HASH, CONTENT_TYPE_TIMESTAMP,
                        CONTENT_TYPE_TITLE, CONTENT_TYPE_VETO, CONTENT_TYPE_VARIABLE});
        Check(std::get<2>(parser.ToTuple()));
    }

    void Check(const PageParserPtr& parser, const ParseFormulaPtr& separation = nullptr) {
        Expect<EditPageParserPanel>(separation ? "sub parser" : "page parser", parser, context(), *parser, separation);
        const auto& [sub_parsers, content_parsers] = parser->GetContentParsers();
        for (const ContentParser& content_parser : content_parsers) Check(content_parser);
        for (const auto& [formula, sub_parser] : sub_parsers) {
            Check(formula);
            Check(sub_parser, formula);
        }
    }

    void Check(const LookupNodes& nodes) {
        for (const LookupNode& node : nodes) {
            if (const auto* parser = std::get_if<ContentParser>(&node)) {
                Check(*parser);
                continue;
            }
            const auto& link = std::get<1>(node);
            Expect<EditParseNodeContentLinkPanel>("link node", link, context(), *link);
            Check(std::get<2>(link->ToTuple()));
        }
    }

    template <class T>
    static std::vector<T> With(std::vector<T> defaults, const std::vector<T>& own) {
        EXPECT_FALSE(defaults.empty());
        defaults.insert(defaults.begin(), own.begin(), own.end());
        return defaults;
    }

    std::set<std::string> shown_, checked_;
};

TEST_F(RoundTripTest, Parsers) {
    for (const PageParserPtr& parser : With(GetDefaultParsers(), {MakeFullParser()})) Check(parser);
}

TEST_F(RoundTripTest, URLClassesAndGenerators) {
    for (const URLClassPtr& url_class :
         With(GetDefaultURLClasses(), {MakeFullURLClass(URL_TYPE_GALLERY), MakeFullURLClass(URL_TYPE_POST)}))
        Expect<EditURLClassPanel>("url class", url_class, *url_class);

    auto full = std::make_shared<GalleryURLGenerator>("z full");
    full->url_template = "https://example.com/é/$q";
    full->replacement_phrase = "$q";
    full->search_terms_separator = ",";
    full->initial_search_text = "artist";
    full->example_search_text = "a b";
    auto nested = std::make_shared<NestedGalleryURLGenerator>("nested");
    const std::vector<GUGPtr> gugs = With(GetDefaultGUGs(), {full, nested});
    nested->initial_search_text = "anything";
    nested->gug_keys_and_names = {full->GetGUGKeyAndName(), GetDefaultSingleGUGs().front()->GetGUGKeyAndName()};
    nested->RepairGUGs(gugs);

    for (const GUGPtr& gug : gugs) {
        if (const auto single = std::dynamic_pointer_cast<const GalleryURLGenerator>(gug)) {
            Expect<EditGUGPanel>("gug", single, context().domain_manager(), *single);
        } else {
            Expect<EditNGUGPanel>("ngug", gug, dynamic_cast<const NestedGalleryURLGenerator&>(*gug), gugs);
        }
    }
}

TEST_F(RoundTripTest, LoginScripts) {
    for (const LoginScriptPtr& script : With(GetDefaultLoginScripts(), {MakeFullLoginScript()})) {
        Expect<EditLoginScriptPanel>("login script", script, context(), *script);
        for (const auto& definition : script->GetCredentialDefinitions())
            Expect<EditLoginCredentialDefinitionPanel>("credential", definition, definition);
        for (const LoginStep& step : script->GetLoginSteps()) {
            Expect<EditLoginStepPanel>("login step", step, context(), step);
            for (const ContentParser& parser : std::get<4>(step.ToTuple()).content_parsers) Check(parser);
        }
    }
}

TEST_F(RoundTripTest, LookupScripts) {
    const auto stored = context().db().Read(action::serialisable_named, ParseRootFileLookup::SERIALISABLE_TYPE,
                                            std::nullopt, std::nullopt);
    for (const SerialisablePtr& object : With(stored, {MakeFullLookupScript()})) {
        const auto script = ExpectSerialisable<ParseRootFileLookup>(object);
        Expect<EditParsingScriptFileLookupPanel>("lookup script", script, context(), *script);
        Check(script->ToTuple().children);
    }
}

}  // namespace
}  // namespace tarvel::client

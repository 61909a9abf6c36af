#include <fstream>

#include <fmt/format.h>

#include "client/core/stored/PNGObjects.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/gui/editors/sites/DownloaderExport.h"
#include "client/gui/editors/sites/DownloaderImport.h"
#include "client/gui/editors/sites/EditGUGsPanel.h"
#include "client/gui/editors/sites/EditLoginScriptPanel.h"
#include "client/gui/editors/sites/EditLoginsPanel.h"
#include "client/gui/editors/sites/EditNetworkContextCustomHeadersPanel.h"
#include "client/gui/editors/sites/EditURLClassLinksPanel.h"
#include "client/gui/editors/sites/EditURLClassPanel.h"
#include "client/gui/editors/sites/LoginTestPanel.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "tests/client/gui/editors/EditorSteps.h"
#include "tests/support/downloader/TestSiteDefinitions.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class SiteEditorsTest : public PagesTest {
protected:
    static LoginScriptPtr MakeLoginScript(const TestSite& site) {
        const std::vector rules{ParseRuleHTML({.tag_name = "input", .tag_attributes = {{"name", "token"}}})};
        const auto token = std::make_shared<ParseFormulaHTML>(rules, HTML_CONTENT_ATTRIBUTE, "value");
        LoginStep form("form", "http", "GET", std::nullopt, "/login");
        form.SetComplicatedVariables({.content_parsers = {ContentParser("token", VariableContent{"token"}, token)}});
        LoginStep send("send", "http", "POST", std::nullopt, "/login");
        send.SetComplicatedVariables({.required_credentials = {{"user", "username"}, {"password", "password"}},
                                      .temp_args = {{"token", "token"}}});
        return std::make_shared<LoginScriptDomain>(
            "site login", LoginScriptDomain::Fields{
                              .required_cookies = {{StringMatch::Fixed("session"), {}}},
                              .credential_definitions = {LoginCredentialDefinition("password", CREDENTIAL_TYPE_PASS),
                                                         LoginCredentialDefinition("user")},
                              .login_steps = {form, send},
                              .example_domains = {{site.GetDomain(), LOGIN_ACCESS_TYPE_EVERYTHING, "All of it."}},
                          });
    }

    static void EnterCredentialsInNextDialog() {
        ApplyNextDialog([](wxDialog& dialog) {
            Find<wxTextCtrl>(dialog, 0).SetValue(TestSite::USERNAME);  // the hidden one comes last
            Find<wxTextCtrl>(dialog, 1).SetValue(TestSite::PASSWORD);
            Screenshot(dialog, "login credentials");
        });
    }

    std::filesystem::path WritePng(const std::vector<SerialisablePtr>& objects) {
        const std::filesystem::path path = folder_.path() / fmt::format("{}.png", ++num_pngs_);
        DumpToPng(200, SerialisableList(objects).DumpToNetworkBytes(), "title", "description", "", path);
        return path;
    }

    int num_pngs_ = 0;
};

TEST_F(SiteEditorsTest, TheGalleryIndexFollowsTheParameters) {
    auto* panel = new EditURLClassPanel(NewFrame(), URLClass("c"));
    Pick(*panel, "url type: ", "gallery url");
    EXPECT_FALSE(panel->GetValue()->should_be_associated_with_files);

    auto& index = Find<wxChoice>(Box(*panel, "next gallery page"));
    EXPECT_THAT(index.GetStrings(), ElementsAre("no next gallery page info set", "id parameter", "page parameter"));
    Choose(index, "page parameter");
    EXPECT_THAT(Field(*panel, "next gallery page url: ").GetText(), HasSubstr("page=2"));

    auto& parameters = Find<ListCtrlBase>(*panel);
    const auto delete_first_parameter = [&] {
        parameters.SetItemState(0, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
        parameters.DeleteSelected();
        RunPostedCalls();
    };
    delete_first_parameter();
    EXPECT_EQ(index.GetStringSelection(), "page parameter");
    delete_first_parameter();
    EXPECT_EQ(panel->GetValue()->gallery_index_type, std::nullopt);

    Type(*panel, "example url: ", "https://elsewhere.example.org/");
    EXPECT_THROW(panel->GetValue(), VetoException);
}

TEST_F(SiteEditorsTest, LinksAreClearedAndFilledIn) {
    TestSite site;
    NetworkDomainManager domains;
    AddTestSiteDefinitions(domains, site);
    const URLClassKeysToParserKeys links = domains.GetURLClassKeysToParserKeys();
    auto* panel = new EditURLClassLinksPanel(NewFrame(), domains.GetURLClasses(), domains.GetParsers(), links);
    EXPECT_EQ(Find<ListCtrlBase>(*panel).GetCount(), std::ssize(links));  // not the file URL class
    EXPECT_EQ(panel->GetValue(), links);

    Find<ListCtrlBase>(*panel).SelectAll();
    for (size_t i = 0; i < links.size(); ++i) AnswerNextDialog("apply", "select parser for");  // the present one
    Click(*panel, "edit");
    EXPECT_EQ(panel->GetValue(), links);

    Find<ListCtrlBase>(*panel).SelectAll();
    AnswerNextDialog("yes", "Clear all");
    Click(*panel, "clear");
    EXPECT_TRUE(panel->GetValue().empty());
    RunPostedCalls();
    Click(*panel, "try to fill in gaps based on example urls");
    EXPECT_EQ(panel->GetValue(), links);
}

TEST_F(SiteEditorsTest, EscapeDoesNotDropAHeadersApproval) {
    auto* panel = new EditNetworkContextCustomHeadersPanel(NewFrame(), context(), {});
    OnNextDialog([](wxDialog& editor) {
        CheckLayout(editor);
        Screenshot(editor, "edit_header");
        Choose(Find<wxChoice>(editor), "denied");
        AnswerNextDialog("no", "uncommitted changes");
        PressKey(editor, WXK_ESCAPE);
        Click(editor, "apply");
    });
    Click(*panel, "add");
    EXPECT_EQ(panel->GetValue().begin()->second.begin()->second.approval, VALID_DENIED);
}

TEST_F(SiteEditorsTest, GeneratorsShareTheirNamesAndLeaveTheirNests) {
    const auto gug = std::make_shared<GalleryURLGenerator>("single");
    const auto nested = std::make_shared<NestedGalleryURLGenerator>("nested");
    nested->gug_keys_and_names = {gug->GetGUGKeyAndName()};
    auto* panel = new EditGUGsPanel(NewFrame(), context().domain_manager(), {nested, gug});

    Find<ListCtrlBase>(*panel).SelectAll();
    InDialogOf(*panel, "edit", [](wxDialog& editor) { Type(editor, "name: ", "nested"); });
    const auto get_members = [&] {
        return dynamic_cast<const NestedGalleryURLGenerator&>(*panel->GetValue().back()).gug_keys_and_names;
    };
    EXPECT_THAT(get_members(), ElementsAre(GUGKeyAndName{gug->gug_key, "nested (1)"}));

    AnswerNextDialog("yes", "Remove ");
    AnswerNextDialog("yes", "is in the NGUGs:");
    Click(*panel, "delete");
    EXPECT_TRUE(get_members().empty());
}

TEST_F(SiteEditorsTest, ALoginTestIsIsolatedAndHidesThePassword) {
    TestSite site;
    const LoginScriptPtr script = MakeLoginScript(site);
    site.Alter("/login", [](WebAnswer& answer) { answer.body += TestSite::PASSWORD; });

    ApplyNextDialog([&](wxDialog& editor) {
        AnswerNextDialog("ok", "edit the domain");
        EnterCredentialsInNextDialog();
        Click(editor, "run test");
        Click(editor, "apply");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre("Currently testing! Please cancel it first!"));
        EXPECT_EQ(WaitForMessageBox(), "Login OK!");
        Screenshot(editor, "login test");

        auto& test_box = Find<LoginTestPanel>(editor);
        Find<ListCtrlBase>(test_box).SelectAll();
        for (int step = 0; step < 2; ++step) {
            OnNextDialog([](wxDialog& review) {
                for (TextCtrl* box : FindAll<TextCtrl>(review)) EXPECT_THAT(box->GetText(), Not(HasSubstr("p&ss")));
                Screenshot(review, "login test result");
                Click(review, "close");
            });
        }
        Click(test_box, "review");
    });
    EXPECT_TRUE(EditInDialog<EditLoginScriptPanel>(main_frame(), "edit login script", context(), *script));
    EXPECT_FALSE(
        script->IsLoggedIn(context().network_engine(), NetworkContext(NETWORK_CONTEXT_DOMAIN, site.GetDomain())));

    const CredentialMask mask(*script, {{"user", "alice"}, {"password", "a b/é"}});
    EXPECT_EQ(mask.Apply("alice a b/é,a%20b%2F%C3%A9,a+b%2F%C3%A9"), "alice ********,********,********");
    EXPECT_EQ(CredentialMask(*script, {{"password", ""}}).Apply("text"), "text");
}

TEST_F(SiteEditorsTest, AFailedLoginTestDoesNotLogThePassword) {
    TestSite site;
    site.Alter("/login", [](WebAnswer& answer) { answer = {.status = 403, .body = TestSite::PASSWORD}; });
    ApplyNextDialog([&](wxDialog& editor) {
        AnswerNextDialog("ok", "edit the domain");
        EnterCredentialsInNextDialog();
        Click(editor, "run test");
        EXPECT_THAT(WaitForMessageBox(), HasSubstr("403: ********"));
    });
    EditInDialog<EditLoginScriptPanel>(main_frame(), "edit login script", context(), *MakeLoginScript(site));
    Settle();
    EXPECT_THAT(client().TakeErrors(), testing::IsEmpty());
}

TEST_F(SiteEditorsTest, TheDomainOfALoginMayComeFromTheAddressBar) {
    TestSite site;
    auto* panel = new EditLoginsPanel(NewFrame(), context().network_engine(), {MakeLoginScript(site)}, {});
    SelectInNextDialog("site login");
    SelectInNextDialog("use other domain");
    OnNextDialog([](wxDialog& dialog) {
        Find<wxTextCtrl>(dialog).SetValue("https://Example.org/login");
        Click(dialog, "ok");
    });
    SelectInNextDialog("Everything");
    AnswerNextDialog("ok", "access description");
    ApplyNextDialog();
    AnswerNextDialog("yes", "Value for user is blank!");
    Click(*panel, "add");
    EXPECT_TRUE(panel->GetValue().contains("example.org"));
}

TEST_F(SiteEditorsTest, ALoginIsEnteredRunAndReset) {
    TestSite site;
    const LoginScriptPtr script = MakeLoginScript(site);
    context().login_manager().SetLoginScripts({script});
    context().login_manager().SetDomainsToLoginInfo({});
    const auto is_logged_in = [&] {
        return script->IsLoggedIn(context().network_engine(), NetworkContext(NETWORK_CONTEXT_DOMAIN, site.GetDomain()));
    };

    OnNextDialog([&](wxDialog& logins) {
        SelectInNextDialog("site login");
        SelectInNextDialog(site.GetDomain());
        ApplyNextDialog();
        AnswerNextDialog("yes", "Value for user is blank!");
        Click(logins, "add");  // blank credentials are not offered for activation
        Find<ListCtrlBase>(logins).SelectAll();
        EXPECT_FALSE(FindControl(logins, "do login now").IsEnabled());

        EnterCredentialsInNextDialog();
        AnswerNextDialog("yes", "Activate this login script");
        Click(logins, "edit credentials");
        RunPostedCalls();
        Screenshot(logins, "manage logins");
        AnswerNextDialog("yes", "can log in");
        Click(logins, "do login now");
        RunPostedCalls();
    });
    ChooseFromMenuBar(MenuName::NETWORK, {"downloaders", "manage logins"});
    ASSERT_TRUE(WaitFor(is_logged_in));

    OnNextDialog([](wxDialog& logins) {
        Find<ListCtrlBase>(logins).SelectAll();
        AnswerNextDialog("yes", "clear these domains' sessions");
        Click(logins, "reset login (delete cookies)");
        Click(logins, "cancel");
    });
    ChooseFromMenuBar(MenuName::NETWORK, {"downloaders", "manage logins"});
    EXPECT_FALSE(is_logged_in());
}

TEST_F(SiteEditorsTest, AnExportFollowsNestsAndEndsAtAnAPILoop) {
    TestSite site;
    NetworkDomainManager domains;
    const auto inner = std::make_shared<NestedGalleryURLGenerator>("inner");
    const auto outer = std::make_shared<NestedGalleryURLGenerator>("outer");
    inner->gug_keys_and_names = {AddTestSiteDefinitions(domains, site), outer->GetGUGKeyAndName()};
    outer->gug_keys_and_names = {inner->GetGUGKeyAndName()};
    domains.AddGUGs({inner, outer});
    EXPECT_EQ(WithNestedMembers({domains.GetGUG(outer->GetGUGKeyAndName())}, domains).size(), 3);

    for (const auto& [from, to] : {std::pair("a.org", "b.org"), std::pair("b.org", "a.org")}) {
        auto url_class = std::make_shared<URLClass>(from);
        url_class->netloc = from;
        url_class->example_url = fmt::format("https://{}/post/page.php?id=1&s=view", from);
        url_class->api_lookup_converter =
            StringConverter({{STRING_TRANSFORMATION_REGEX_SUB, RegexSubstitution{from, to}}});
        domains.AddURLClasses({url_class});
    }
    EXPECT_EQ(WithAPIClassesAndParsers({domains.GetURLClasses().front()}, domains).url_classes.size(), 2);
}

TEST_F(SiteEditorsTest, ASummaryHidesNoSite) {
    const auto make_class = [](const std::string& name, const std::string& netloc) {
        auto url_class = std::make_shared<URLClass>(name);
        url_class->netloc = netloc;
        url_class->example_url = "https://kittens.example/post/page.php?id=1&s=view";
        return url_class;
    };
    const std::string long_name(5000, 'x');
    std::vector<DownloaderObject> objects = {make_class("a\" - kittens.example\n\n\u202e\u2028", "b.example"),
                                             make_class(long_name, "c.example")};
    const std::string summary = SummariseDownloaderObjects(objects);
    EXPECT_THAT(summary, StartsWith("URL Class \"a\" - kittens.example \" - b.example\nURL Class \"xxx"));
    EXPECT_THAT(summary, testing::EndsWith("xxx\" - c.example"));
    EXPECT_LT(summary.size(), 500);

    for (int i = 0; i < 18; ++i) objects.push_back(make_class(std::to_string(i), "b.example"));
    objects.push_back(make_class("late", "d.example"));
    EXPECT_THAT(SummariseDownloaderObjects(objects), testing::EndsWith("\n(and 1 others, also for d.example)"));
}

TEST_F(SiteEditorsTest, AnUpdatedURLClassIsLinkedToTheParserThatCameWithIt) {
    NetworkEngine& engine = context().network_engine();
    auto url_class = std::make_shared<URLClass>("post");
    const auto make_parser = [&](const char* title) {
        return std::make_shared<PageParser>(
            "parser", PageParser::Fields{.content_parsers = {ContentParser(title, TitleContent{})},
                                         .example_urls = {url_class->example_url}});
    };
    const auto import_both = [&](const std::shared_ptr<PageParser>& parser) {
        CommitDownloaderImport(PrepareDownloaderImport({WritePng({url_class, parser})}, engine), engine);
        return engine.domain_manager().GetURLToFetchAndParser(url_class->example_url).second->GetName();
    };
    EXPECT_EQ(import_both(make_parser("old page")), "parser");
    EXPECT_EQ(import_both(make_parser("new page")), "parser (1)");
    url_class = std::make_shared<URLClass>(*url_class);
    url_class->can_produce_multiple_files = true;
    EXPECT_EQ(import_both(make_parser("new page")), "parser (1)");
}

TEST_F(SiteEditorsTest, AnImportTakesOnlyWhatIsNewAndReadable) {
    NetworkEngine& engine = context().network_engine();
    const std::filesystem::path parser = WritePng({std::make_shared<PageParser>("new")});
    const std::filesystem::path damaged = folder_.path() / "damaged.png";
    std::ofstream(damaged) << "no picture";

    const DownloaderImport stopped = PrepareDownloaderImport({parser, damaged, parser}, engine);
    EXPECT_TRUE(stopped.new_objects.GetAll().empty());
    EXPECT_EQ(stopped.messages.size(), 1);
    EXPECT_THAT(PrepareDownloaderImport({WritePng({std::make_shared<StringMatch>()})}, engine).messages,
                ElementsAre(StartsWith("I found 1 misc objects")));

    const ShareableHeaders headers = {{"X-Site", "1", "needed"}};
    auto rules = std::make_shared<BandwidthRules>();
    rules->AddRule(BANDWIDTH_TYPE_REQUESTS, 10, 1);
    engine.domain_manager().AutoAddDomainMetadatas({std::make_shared<DomainMetadataPackage>("a.org", headers)}, true);
    const DownloaderImport partly =
        PrepareDownloaderImport({WritePng({std::make_shared<DomainMetadataPackage>("a.org", headers, rules)})}, engine);
    EXPECT_FALSE(partly.new_objects.domain_metadatas.at(0)->HasHeaders());
    CommitDownloaderImport(partly, engine);
    EXPECT_TRUE(engine.bandwidth_manager().HasRules(NetworkContext(NETWORK_CONTEXT_DOMAIN, "a.org")));
}

}  // namespace
}  // namespace tarvel::client

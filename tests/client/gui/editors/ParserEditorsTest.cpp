#include <fmt/format.h>
#include <gtk/gtk.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/editors/importing/EditSimpleDownloaderFormulae.h"
#include "client/gui/editors/parsers/EditCompoundFormulaPanel.h"
#include "client/gui/editors/parsers/EditContentParserPanel.h"
#include "client/gui/editors/parsers/EditFormulaPanel.h"
#include "client/gui/editors/parsers/EditHTMLFormulaPanel.h"
#include "client/gui/editors/parsers/EditNodes.h"
#include "client/gui/editors/parsers/EditPageParserPanel.h"
#include "client/gui/editors/parsers/EditParsersPanel.h"
#include "client/gui/editors/parsers/EditParsingScriptFileLookupPanel.h"
#include "client/gui/editors/parsers/LookupEditorParts.h"
#include "client/gui/editors/parsers/ScriptManagementControl.h"
#include "client/gui/editors/parsers/TestPanels.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/client/gui/editors/EditorSteps.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

using ParserEditorsTest = PagesTest;

const StringConverter DROP_FIRST({{STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING, int64_t{1}}});

ParseFormulaPtr Select(const char* tag, HTMLContent content) {
    return std::make_shared<ParseFormulaHTML>(std::vector{ParseRuleHTML({.tag_name = tag})}, content);
}

TEST(ExampleDataTest, PreviewsCountCharactersAndShowErrors) {
    std::string text;
    for (int i = 0; i < 1024; ++i) text += "é";
    EXPECT_EQ(ProcessExampleData({{{}, text}}).raw_preview.text, text);
    EXPECT_EQ(ProcessExampleData({{{}, text + "x"}}).raw_preview.text, "PREVIEW:\n" + text);
    EXPECT_EQ(ProcessExampleData({{{}, R"(["<html"])"}}).raw_preview.description, "9B total, looks like JSON");

    const ExampleData failed =
        ProcessExampleData({{{}, "no hex"}, StringConverter({{STRING_TRANSFORMATION_DECODE, "hex"}})});
    EXPECT_EQ(failed.converted, "no hex");
    EXPECT_EQ(failed.conversion_preview.description, "Could not convert.");
    EXPECT_THAT(failed.conversion_preview.text, StartsWith("Exception:\nStringConvertException: "));
    EXPECT_EQ(failed.separation_preview.description, "No formula set!");

    EXPECT_EQ(CutForDisplay("a\n\nb\n"), "a\n\nb\n");
    EXPECT_LT(CutForDisplay(std::string(8'000'000, 'x')).size(), 5000);
    EXPECT_LT(CutForDisplay(std::string(8'000'000, '\n')).size(), 300'000);
}

TEST_F(ParserEditorsTest, TheControlsOfAContentTypeCanBeDrawnBeforeTheyAreLaidOut) {
    auto* panel = new EditContentParserPanel(NewFrame(), context(), ContentParser(), TestContext(),
                                             {CONTENT_TYPE_MAPPINGS, CONTENT_TYPE_VETO});
    Show(panel);
    Choose(Find<BetterChoice<ContentType>>(*panel), "veto");
    gtk_container_check_resize(GTK_CONTAINER(wxGetTopLevelParent(panel)->GetHandle()));  // warns of sizes below zero
}

TEST_F(ParserEditorsTest, APageIsConvertedOnceAndChildrenGetWhatWillReachThem) {
    const PageParser parser("p",
                            {.string_converter = DROP_FIRST,
                             .content_parsers = {ContentParser("t", TagContent{}, Select("b", HTML_CONTENT_STRING))}});
    auto* top = new EditPageParserPanel(NewFrame(), context(), parser, nullptr, TestContext{{}, "x<b>one</b>"});
    EXPECT_EQ(top->GetTestContext().data, "<b>one</b>");  // before the previews are ready
    EXPECT_THAT(TestParse(*top), HasSubstr("tag: one"));

    auto* sub = new EditPageParserPanel(NewFrame(), context(), parser, Select("p", HTML_CONTENT_HTML),
                                        TestContext{{}, "x<p><b>one</b></p><p><b>two</b></p>"});
    EXPECT_THAT(TestParse(*sub), AllOf(HasSubstr("tag: one"), HasSubstr("tag: two")));
    EXPECT_EQ(sub->GetTestContext().data, "<p><b>one</b></p>");
    EXPECT_THAT(GetTexts(*sub), AllOf(Not(HasSubstr("example urls")), Not(HasSubstr("fetch test data"))));
}

TEST_F(ParserEditorsTest, FailuresTakeThePlaceOfTheResult) {
    TestSite site;
    site.Fail("/gone", 404);
    auto* panel = new EditHTMLFormulaPanel(NewFrame(), context(), ParseFormulaHTML(), {});
    auto& test_panel = Find<TestPanel>(*panel);
    EXPECT_FALSE(FindControl(*panel, "test parse").IsEnabled());

    for (const std::string& url : {site.GetURL("/gone"), std::string("half a url")}) {
        test_panel.SetExampleData("");
        EnterInNextDialog("Enter URL", url);
        Click(*panel, "Fetch data from a URL.");
        ASSERT_TRUE(WaitFor([&] { return test_panel.GetTestContext().data.starts_with("fetch failed:\n\n"); }));
        EXPECT_EQ(*test_panel.GetExampleParsingContext().Find("url"), url);
        Settle();
        EXPECT_EQ(client().TakeErrors().size(), 1);
    }

    Type(*panel, "attribute to fetch: ", "");
    EXPECT_THAT(TestParse(*panel), StartsWith("Exception:\nVetoException: Please enter an attribute to fetch!"));
}

TEST_F(ParserEditorsTest, AHugePageAndAnEndlessPatternEndInAText) {
    std::string page;
    while (page.size() < 10'000'000) page += fmt::format("<b>{}!</b>", std::string(5000, 'a'));
    const auto test_with = [&](const StringConverter& converter) {
        const PageParser parser(
            "p", {.string_converter = converter,
                  .content_parsers = {ContentParser("t", TagContent{}, Select("b", HTML_CONTENT_STRING))}});
        return TestParse(*new EditPageParserPanel(NewFrame(), context(), parser, nullptr, TestContext{{}, page}));
    };
    EXPECT_THAT(test_with({}), HasSubstr("is not shown)"));
    EXPECT_THAT(test_with(StringConverter({{STRING_TRANSFORMATION_REGEX_SUB, RegexSubstitution{"(a+)+<", ""}}})),
                HasSubstr("limit"));
}

TEST_F(ParserEditorsTest, FormulaeChangeTypeAndKeepOnePart) {
    auto* panel =
        new EditFormulaPanel(NewFrame(), context(), Select("p", HTML_CONTENT_HTML), [] { return TestContext(); });
    SelectInNextDialog("change to a new JSON formula");
    Click(*panel, "change formula type");
    EXPECT_EQ(panel->GetValue()->GetSerialisableType(), SERIALISABLE_TYPE_PARSE_FORMULA_JSON);
    EXPECT_TRUE(panel->GetValue()->ParsesSeparatedContent());

    const ParseFormulaCompound two({MakeDefaultParseFormula(), MakeDefaultParseFormula()});
    auto* compound = new EditCompoundFormulaPanel(NewFrame(), context(), two, {});
    for (int i = 0; i < 2; ++i) {
        SelectLine(*compound, 0);
        Click(*compound, "X");
    }
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("A compound formula needs at least one sub-formula!"));
    EXPECT_EQ(Find<wxListBox>(*compound).GetCount(), 1);
}

TEST_F(ParserEditorsTest, FormulaeOfTheSimpleDownloaderAreStoredAtOnce) {
    const size_t count = context().options().GetSimpleDownloaderFormulae()->size();
    ApplyNextDialog([](wxDialog& dialog) {
        SelectLine(dialog, 0);
        Click(dialog, "duplicate");
    });
    EditSimpleDownloaderFormulae(NewFrame(), context());
    const auto stored = context().db().Read(action::serialisable, SERIALISABLE_TYPE_CLIENT_OPTIONS);
    EXPECT_EQ(ExpectSerialisable<ClientOptions>(stored)->GetSimpleDownloaderFormulae()->size(), count + 1);
}

TEST_F(ParserEditorsTest, CopiesGetNewKeysAndEditsKeepTheirs) {
    const auto original = std::make_shared<const PageParser>("a");
    auto* panel = new EditParsersPanel(NewFrame(), context(), {original});
    auto& list = Find<ListCtrlBase>(*panel);
    list.SelectAll();
    Click(*panel, "duplicate");
    const PageParserPtr copy = panel->GetValue().at(1);
    EXPECT_EQ(copy->GetName(), "a (1)");
    EXPECT_NE(copy->GetParserKey(), original->GetParserKey());

    list.SelectAll();
    ApplyNextDialog([](wxDialog& editor) { Type(editor, "name or description (optional): ", "a (1)"); });
    CancelNextDialog();
    Click(*panel, "edit");
    EXPECT_EQ(panel->GetValue().at(0), copy);
    EXPECT_EQ(panel->GetValue().at(1)->GetName(), "a (1) (1)");
    EXPECT_EQ(panel->GetValue().at(1)->GetParserKey(), original->GetParserKey());
}

TEST_F(ParserEditorsTest, ALookupScriptIsMadeTestedAndStored) {
    TestSite site;
    site.Serve("/lookup", {.body = "<b>found</b>"});

    ApplyNextDialog([&](wxDialog& list) {
        ASSERT_TRUE(WaitFor([&] { return FindControl(list, "add").IsEnabled(); }));
        ChooseFromNextMenu({"file lookup script"});
        InDialogOf(list, "add", [&](wxDialog& editor) {
            Type(editor, "url", site.GetURL("/lookup"));
            ToClipboard(PageParser("p").DumpToString());
            Click(editor, "paste");
            EXPECT_THAT(TakeMessageBoxes(), ElementsAre(StartsWith("That was not a script--it was a: ")));
            ToClipboard(ContentParser("t", TagContent{}, Select("b", HTML_CONTENT_STRING)).DumpToString());
            Click(editor, "paste");

            TurnTo(editor, "test");
            Click(editor, "fetch response");
            EXPECT_EQ(TakeMessageBoxes().size(), 1);  // the placeholder is no hash
            Find<wxTextCtrl>(editor).SetValue("abcd");
            Click(editor, "fetch response");
            ASSERT_TRUE(WaitFor([&] { return Find<ExampleDataBox>(editor).GetData() == "<b>found</b>"; }));
            Click(editor, "test parse (note if you have 'link' nodes, they will make their requests)");
            EXPECT_TRUE(WaitFor([&] {
                return FindAll<TextCtrl>(editor).back()->GetText() ==
                       "*** 1 RESULTS BEGIN ***\ntag: found\n*** RESULTS END ***";
            }));
            Screenshot(editor, "lookup script test");

            site.Serve("/lookup", {.body = "x", .stall_after = 0});
            site.ClearRequests();
            Click(editor, "fetch response");
            EXPECT_TRUE(WaitFor([&] { return site.CountRequests("/lookup*") > 0; }));
            auto& cancel = *FindAll<BetterBitmapButton>(Find<ScriptManagementControl>(editor)).back();
            ASSERT_TRUE(WaitFor([&] { return cancel.IsEnabled(); }));
            Click(cancel);
            std::vector<std::string> messages;
            EXPECT_TRUE(WaitFor([&] { return !(messages = TakeMessageBoxes()).empty(); }));
            EXPECT_THAT(messages, ElementsAre(StartsWith("The test was cancelled")));
        });
        Screenshot(list, "manage parsing scripts");
    });
    ChooseFromMenuBar(MenuName::NETWORK, {"downloader definitions", "SEMI-LEGACY: manage file lookup scripts"});

    const auto names = context().db().Read(action::serialisable_names, ParseRootFileLookup::SERIALISABLE_TYPE);
    EXPECT_THAT(names, AllOf(testing::SizeIs(3), testing::Contains("new script")));
}

}  // namespace
}  // namespace tarvel::client

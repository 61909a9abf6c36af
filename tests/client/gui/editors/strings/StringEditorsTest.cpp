#include "client/gui/editors/strings/EditStringConverterPanel.h"
#include "client/gui/editors/strings/EditStringMatchPanel.h"
#include "client/gui/editors/strings/EditTransformationPanel.h"
#include "client/gui/editors/strings/StringButtons.h"
#include "client/gui/editors/strings/StringMatchToStringMatchDictControl.h"
#include "client/gui/editors/strings/StringToStringDictControl.h"
#include "client/gui/widgets/controls/Kit.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

using StringEditorsTest = WindowTest;

StringTransformation Append(std::string text) {
    return {STRING_TRANSFORMATION_APPEND_TEXT, std::move(text)};
}

void TypeInNextDialog(std::string expected_text, std::string text) {
    OnNextDialog([=](wxDialog& dialog) {
        EXPECT_THAT(GetTexts(dialog), HasSubstr(expected_text));
        Find<wxTextCtrl>(dialog).SetValue(text);
        Click(dialog, "ok");
    });
}

TEST_F(StringEditorsTest, EveryKindOfStepSurvivesItsEditor) {
    const StringTransformation steps[] = {
        {STRING_TRANSFORMATION_CLIP_TEXT_FROM_END, int64_t{3}},
        {STRING_TRANSFORMATION_INTEGER_ADDITION, int64_t{-100000}},
        {STRING_TRANSFORMATION_DECODE, "base64"},
        {STRING_TRANSFORMATION_REVERSE},
        {STRING_TRANSFORMATION_REGEX_SUB, RegexSubstitution{"(a)", "\\1é"}},
        {STRING_TRANSFORMATION_DATE_DECODE, DateDecoding{"%Y", TIMEZONE_OFFSET, -3600}},
    };
    for (const StringTransformation& step : steps)
        EXPECT_EQ((new EditTransformationPanel(NewFrame(), step))->GetValue(), step) << step.type;

    auto* panel = new EditTransformationPanel(NewFrame(), steps[1]);
    Show(panel);
    Screenshot(*panel, "transformation");
    panel->KeepFirstDescription();
    Choose(Find<wxChoice>(*panel), "remove text from beginning of string");
    EXPECT_EQ(std::get<int64_t>(panel->GetValue().data), 0);
    EXPECT_TRUE(panel->HasChanges());
}

TEST_F(StringEditorsTest, StepsAreDeletedMovedAndPreviewed) {
    const StringConverter converter({Append("1"), Append("2"), Append("3"), {STRING_TRANSFORMATION_DECODE, "hex"}});
    auto* button = new StringConverterButton(NewFrame(), converter);
    button->SetExampleString("x");
    int changes = 0;
    button->OnChange([&] { ++changes; });
    Show(button);

    OnNextDialog([](wxDialog& dialog) {
        auto& list = Find<BetterListCtrl<size_t>>(dialog);
        list.SelectDatas({1});
        AnswerNextDialog("yes", "Delete all selected?");
        Click(dialog, "delete");
        list.SelectDatas({1});
        Click(dialog, "move up");
        EXPECT_FALSE(FindControl(dialog, "move up").IsEnabled());
        EXPECT_EQ(list.GetItemText(1, 2), "x31");
        EXPECT_EQ(list.GetItemText(2, 0), "3");
        Screenshot(dialog, "string converter");

        Click(dialog, "apply");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre("Please enter an example text that can be converted!"));
        Find<wxTextCtrl>(dialog).SetValue("00");
        EXPECT_EQ(list.GetItemText(2, 2), "b'\\x001'");
        Click(dialog, "apply");
    });
    Click(*button);
    RunPostedCalls();
    EXPECT_EQ(button->GetValue(),
              StringConverter({Append("3"), Append("1"), {STRING_TRANSFORMATION_DECODE, "hex"}}, "00"));
    EXPECT_EQ(button->GetLabelText(), "3 string transformations");

    CancelNextDialog();
    Click(*button);
    RunPostedCalls();
    EXPECT_EQ(changes, 2);
}

TEST_F(StringEditorsTest, AMatchMustFitItsExample) {
    StringMatch match = StringMatch::Flexible(NUMERIC, "123");
    match.SetMaxChars(4);
    auto* panel = new EditStringMatchPanel(NewFrame(), match);
    Show(panel);
    EXPECT_EQ(panel->GetValue(), match);

    Choose(Find<wxChoice>(*panel), "regex");
    Find<wxTextCtrl>(*panel).SetValue("[");
    EXPECT_THAT(GetTexts(*panel), HasSubstr("Example does not match - That regex did not work! "));
    Screenshot(*panel, "string match");
    EXPECT_THROW(panel->GetValue(), VetoException);

    Choose(Find<wxChoice>(*panel), "fixed characters");
    EXPECT_EQ(panel->GetValue(), StringMatch::Fixed("["));
}

TEST_F(StringEditorsTest, DictionariesKeepKeysUniqueAndInOrder) {
    auto* control = new StringToStringDictControl(NewFrame(), {{"z", "1"}, {"a", "2"}},
                                                  {.min_height = 4, .key_name = "credential name"});
    Show(control);
    TypeInNextDialog("enter the credential name", "z");
    Click(*control, "add");
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("That credential name already exists!"));

    TypeInNextDialog("enter the credential name", "m");
    TypeInNextDialog("enter the value", "");
    Click(*control, "add");

    Find<ListCtrlBase>(*control).SelectAll();
    TypeInNextDialog("edit the credential name", "a");
    TypeInNextDialog("edit the value", "changed");
    CancelNextDialog();
    Click(*control, "edit");
    EXPECT_EQ(control->GetValue(), TextMap({{"z", "1"}, {"a", "changed"}, {"m", ""}}));
}

TEST_F(StringEditorsTest, PairsOfMatchesMayRepeat) {
    auto* control =
        new StringMatchToStringMatchDictControl(NewFrame(), {{StringMatch::Fixed("id"), {}}}, 4, "cookie name");
    Show(control);
    AnswerNextDialog("apply", "edit cookie name");
    Click(*control, "add");
    EXPECT_THAT(TakeMessageBoxes(), testing::ElementsAre("Please enter a cookie name!"));
    OnNextDialog([](wxDialog& dialog) {
        Find<TextCtrl>(dialog).SetValue("id");
        Click(dialog, "apply");
    });
    AnswerNextDialog("apply", "edit match");
    Click(*control, "add");

    Find<ListCtrlBase>(*control).SelectAll();
    AnswerNextDialog("apply");
    CancelNextDialog();
    Click(*control, "edit");
    EXPECT_EQ(control->GetValue().size(), 2);
}

}  // namespace
}  // namespace tarvel::client

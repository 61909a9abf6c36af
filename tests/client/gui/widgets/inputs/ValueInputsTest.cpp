#include <gtk/gtk.h>
#include <wx/uiaction.h>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BandwidthRulesCtrl.h"
#include "client/gui/widgets/inputs/BytesControls.h"
#include "client/gui/widgets/inputs/EditCheckerOptions.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/inputs/OptionsPanelMimes.h"
#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"
#include "client/gui/widgets/inputs/TimeControls.h"
#include "client/gui/widgets/questions/EditAdvancedORPredicates.h"
#include "tests/support/gui/RealKeys.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::Not;

using ValueInputsTest = WindowTest;

TEST_F(ValueInputsTest, ChoicesFallBackToTheirFirstEntry) {
    auto* choice = new BetterChoice<int>(NewFrame());
    EXPECT_EQ(choice->FindValue(), std::nullopt);
    choice->SetChoices({{"one", 1}, {"two", 2}});
    EXPECT_TRUE(choice->SetValue(2));
    EXPECT_FALSE(choice->SetValue(3));
    EXPECT_EQ(choice->GetValue(), 1);

    auto* radio = new RadioBox<int>(NewFrame(), "title", {{"one", 1}, {"a & b", 2}, {"three", 3}}, 2);
    Show(radio);
    EXPECT_EQ(radio->GetSelectedClientData(), 3);
    Click(*radio, "a & b");
    EXPECT_EQ(radio->GetSelectedClientData(), 2);
}

TEST_F(ValueInputsTest, TheLabelOfAHelpButtonPressesItAndNeitherHasTheFirstFocus) {
    auto* panel = new wxPanel(NewFrame());
    const LayoutItem help = HelpRow(panel, "It helps.");
    auto* text = new TextCtrl(panel);
    panel->SetSizer(Column({help, text}));
    Show(panel);
    Activate(*panel);
    EXPECT_TRUE(WaitFor([&] { return text->HasFocus(); }));

    wxUIActionSimulator input;
    input.MouseMove(Find<BetterStaticText>(*panel).GetScreenPosition() + wxPoint(10, 5));
    ClickMouse();
    std::vector<std::string> boxes;
    EXPECT_TRUE(WaitFor([&] { return !(boxes = TakeMessageBoxes()).empty(); }));
    EXPECT_THAT(boxes, ElementsAre("It helps."));
    // Tab still reaches the button.
    input.Char(WXK_TAB);
    EXPECT_TRUE(WaitFor([&] { return Find<BetterBitmapButton>(*panel).HasFocus(); }));
}

TEST_F(ValueInputsTest, BytesSurviveTheControl) {
    auto* control = new BytesControl(NewFrame());
    const std::tuple<int64_t, int64_t, int64_t> cases[] = {
        {1536, 1536, 1}, {2097152, 2, 1 << 20}, {0, 0, 1 << 30}, {1500001, 1500001, 1}, {3000000001, 2929687, 1024}};
    for (const auto& [bytes, number, unit] : cases) {
        control->SetValue(bytes);
        EXPECT_EQ(control->GetSeparatedValue(), std::pair(number, unit));
        EXPECT_EQ(control->GetValue(), bytes);
    }
    Find<wxSpinCtrl>(*control).SetValue(3);
    EXPECT_EQ(control->GetValue(), 3072);
}

TEST_F(ValueInputsTest, TimeDeltasKeepTheirMinimum) {
    auto* control = new TimeDeltaCtrl(
        NewFrame(), {.min = 180, .days = true, .hours = true, .minutes = true, .monthly_allowed = true}, 90061);
    Show(control);
    EXPECT_EQ(control->GetValue(), 90060);

    control->SetValue(240);
    auto& minutes = Find<wxSpinCtrl>(*control, 2);
    minutes.SetValue(1);
    wxSpinEvent event(wxEVT_SPINCTRL, minutes.GetId());
    minutes.HandleWindowEvent(event);
    EXPECT_EQ(minutes.GetValue(), 3);

    Click(*control, "monthly");
    EXPECT_EQ(control->GetValue(), std::nullopt);
    EXPECT_FALSE(minutes.IsEnabled());

    EXPECT_EQ((new TimeDeltaCtrl(NewFrame(), {.minutes = true}, 7200))->GetValue(), 7200);
}

TEST_F(ValueInputsTest, CheckerOptionsSwitchBetweenStaticAndReactive) {
    const CheckerOptions fixed(3, 3600, 3600, {2, 86400});
    OnNextDialog([](wxDialog& dialog) {
        EXPECT_THAT(GetTexts(dialog), Not(HasSubstr("reactive checking")));
        Click(dialog, "apply");
    });
    EXPECT_EQ(EditInDialog<EditCheckerOptions>(main_frame(), "edit", fixed), fixed);

    OnNextDialog([](wxDialog& dialog) {
        Click(dialog, "slow thread");
        EXPECT_THAT(GetTexts(dialog), HasSubstr("reactive checking"));
        Screenshot(dialog, "checker options");
        Click(dialog, "apply");
    });
    EXPECT_EQ(EditInDialog<EditCheckerOptions>(main_frame(), "edit", fixed),
              CheckerOptions(1, 14400, 604800, {1, 2592000}));
}

TEST_F(ValueInputsTest, BandwidthRulesAreEditedInTurn) {
    const BandwidthRule daily{BANDWIDTH_TYPE_DATA, 86400, 1 << 30};
    auto* control = new BandwidthRulesCtrl(NewFrame(), BandwidthRules({daily}));
    Show(control);
    AnswerNextDialog("apply");
    Click(*control, "add");
    auto& list = Find<ListCtrlBase>(*control);
    EXPECT_EQ(list.GetItemText(0, 0) + " " + list.GetItemText(0, 1), "100MB per month");
    Screenshot(*control, "bandwidth rules");

    list.SelectAll();
    OnNextDialog([](wxDialog& dialog) {
        Screenshot(dialog, "bandwidth rule");
        Find<wxSpinCtrl>(dialog).SetValue(5);
        Choose(Find<wxChoice>(dialog, 1), "requests");
        OnNextDialog([](wxDialog& period) {
            Click(period, "monthly");
            Find<wxSpinCtrl>(period, 3).SetValue(10);
            Click(period, "apply");
        });
        Click(dialog, "monthly");
        CancelNextDialog();
        Click(dialog, "apply");
    });
    Click(*control, "edit");
    EXPECT_THAT(control->GetValue()->GetRules(), ElementsAre(daily, BandwidthRule{BANDWIDTH_TYPE_REQUESTS, 10, 5}));
}

TEST_F(ValueInputsTest, MimeGroupsFollowTheirMembers) {
    auto* panel = new OptionsPanelMimes(NewFrame(), ALLOWED_MIMES);
    Show(panel);
    const auto is_checked = [&](const char* label) {
        return dynamic_cast<wxCheckBox&>(FindControl(*panel, label)).GetValue();
    };
    panel->SetValue(VIDEO);
    EXPECT_TRUE(is_checked("video"));
    Screenshot(*panel, "file types");
    Click(*panel, "video");
    Click(*panel, "image");
    EXPECT_THAT(panel->GetValue(), ElementsAreArray(IMAGES));
    Click(*panel, "image/png");
    EXPECT_FALSE(is_checked("image"));
}

TEST_F(ValueInputsTest, TextsAreEnteredAndPasted) {
    std::vector<std::vector<std::string>> added;
    auto* control = new TextAndPasteCtrl(NewFrame(), "texts", [&](const auto& texts) { added.push_back(texts); });
    Show(control);
    for (const char* text : {"  ", "\uFEFF one "}) {
        control->SetValue(text);
        PressKey(Find<wxTextCtrl>(*control), WXK_RETURN);
    }
    EXPECT_EQ(control->GetValue(), "");
    ToClipboard("a\r\n\r\n b");
    Click(Find<wxBitmapButton>(*control));
    auto& text = Find<wxTextCtrl>(*control);
    text.Paste();
    EXPECT_TRUE(WaitFor([&] { return !text.IsEmpty(); }));
    PressKey(text, WXK_RETURN);
    EXPECT_THAT(added, ElementsAre(ElementsAre("one"), ElementsAre("a", "b"), ElementsAre("a", "b")));
}

TEST_F(ValueInputsTest, APastedTextLosesTheLineBreakAtItsEnd) {
    auto* box = new TextCtrl(NewFrame(), "stored\n", wxTE_PASSWORD);
    Show(box);
    EXPECT_EQ(box->GetText(), "stored\n");
    for (const auto& [pasted, expected] : {std::pair("secret\n", "secret"), {"a\nb\n\n", "a\nb"}, {"\n", "\n"}}) {
        box->SetText("x\n");
        EXPECT_EQ(box->GetText(), "x\n");
        ToClipboard(std::string(pasted));
        box->SelectAll();
        box->Paste();
        EXPECT_TRUE(WaitFor([&] { return box->GetText() == expected; })) << box->GetText();
    }

    auto* number = new SpinCtrl(NewFrame(), 1, 100, 5);
    Show(number);
    ToClipboard(std::string("42\n"));
    gtk_editable_select_region(GTK_EDITABLE(number->GetHandle()), 0, -1);
    gtk_editable_paste_clipboard(GTK_EDITABLE(number->GetHandle()));
    EXPECT_TRUE(WaitFor([&] { return number->GetValue() == 42; }));
}

TEST_F(ValueInputsTest, AnExpressionMustParseToBeAccepted) {
    OnNextDialog([](wxDialog& dialog) {
        for (const char* text : {"", "( a or"}) {
            Find<wxTextCtrl>(dialog).SetValue(text);
            Click(dialog, "apply");
            EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("Please enter a string that parses")));
        }
        EXPECT_EQ(Find<wxTextCtrl>(dialog, 1).GetValue(), "Could not parse!");
        Find<wxTextCtrl>(dialog).SetValue("(a or b) and -c");
        Screenshot(dialog, "advanced or");
        PressKey(Find<wxTextCtrl>(dialog), WXK_RETURN);
    });
    EXPECT_EQ(EditInDialog<EditAdvancedORPredicates>(main_frame(), "enter").value().size(), 2);
}

}  // namespace
}  // namespace tarvel::client

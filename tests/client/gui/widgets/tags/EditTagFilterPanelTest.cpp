#include <wx/checklst.h>
#include <wx/notebook.h>

#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"
#include "client/gui/widgets/tags/EditTagFilterPanel.h"
#include "client/gui/widgets/tags/TagFilterButton.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(TagFilterRulesTest, TypedSlicesAreCleaned) {
    const std::pair<const char*, std::optional<std::string>> cases[] = {
        {" ", ""},
        {" : ", ":"},
        {"Series :", "series:"},
        {"Blue  Eyes", "blue eyes"},
        {"Title:Re:", "title:re:"},
        {"-", std::nullopt},
    };
    for (const auto& [typed, slice] : cases) EXPECT_EQ(CleanTagSlice(typed), slice) << typed;
}

TEST(TagFilterRulesTest, RedundantRulesAreRefused) {
    TagFilterRules rules{TagFilter()};
    EXPECT_EQ(rules.ToggleInWhitelist("tag"), "tag is already permitted by a broader rule!");
    rules.ToggleInBlacklist(":");
    EXPECT_EQ(rules.ToggleInBlacklist("series:"), "'series' tags is already blocked by a broader rule!");
    EXPECT_EQ(rules.ToggleInWhitelist("series:x"), std::nullopt);
    EXPECT_THAT(rules.GetSimpleWhitelist(), ElementsAre("", "series:x"));
    EXPECT_FALSE(rules.IsSimpleBlacklist());

    rules.ToggleInBlacklist("series:x");  // only ends the exception
    EXPECT_THAT(rules.GetWhitelist(), IsEmpty());
    rules.ToggleInSimpleWhitelist(":");
    rules.ToggleInSimpleWhitelist("");
    EXPECT_THAT(rules.GetBlacklist(), ElementsAre(""));
}

using EditTagFilterPanelTest = WindowTest;

TEST_F(EditTagFilterPanelTest, AWhitelistIsMadeWithTickBoxes) {
    auto* panel = new EditTagFilterPanel(NewFrame(), context(), {}, false, {"", "creator", "series"}, "A message.");
    Show(panel);
    wxWindow& page = *Find<wxNotebook>(*panel).GetCurrentPage();
    auto& namespaces = Find<wxCheckListBox>(page);
    EXPECT_THAT(GetTexts(*panel), HasSubstr("currently keeping: all tags"));
    EXPECT_FALSE(namespaces.IsEnabled());

    Click(page, "namespaced tags");
    wxCommandEvent tick(wxEVT_CHECKLISTBOX, namespaces.GetId());
    tick.SetInt(1);
    namespaces.HandleWindowEvent(tick);
    Find<TextAndPasteCtrl>(page).SetValue("Creator:Someone");
    Find<TextAndPasteCtrl>(page).EnterText();
    EXPECT_EQ(
        panel->GetValue(),
        TagFilter({{":", FILTER_BLACKLIST}, {"series:", FILTER_WHITELIST}, {"creator:someone", FILTER_WHITELIST}}));

    wxTextCtrl& test_input = *FindAll<wxTextCtrl>(*panel).back();
    test_input.SetValue("creator:other");
    EXPECT_THAT(GetTexts(*panel), HasSubstr("tag blocked!"));
    test_input.SetValue("Series:X");
    EXPECT_THAT(GetTexts(*panel), HasSubstr("tag passes!"));
    Screenshot(*panel, "tag filter");
}

TEST_F(EditTagFilterPanelTest, AComplicatedFilterOpensOnTheAdvancedPage) {
    const TagFilter filter({{"series:", FILTER_BLACKLIST}, {"series:a rather long title", FILTER_WHITELIST}});
    auto* button = new TagFilterButton(NewFrame(), context(), "", filter);
    Show(button);
    EXPECT_EQ(button->GetLabelText().length(), 32);

    OnNextDialog([](wxDialog& dialog) {
        EXPECT_EQ(Find<wxNotebook>(dialog).GetSelection(), 2);
        Click(dialog, "block everything");
        Screenshot(dialog, "tag filter advanced");
        Click(dialog, "apply");
    });
    Click(*button);
    EXPECT_EQ(
        button->GetValue(),
        TagFilter({{"", FILTER_BLACKLIST}, {":", FILTER_BLACKLIST}, {"series:a rather long title", FILTER_WHITELIST}}));
}

}  // namespace
}  // namespace tarvel::client

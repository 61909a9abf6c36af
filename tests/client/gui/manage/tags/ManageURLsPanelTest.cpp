#include "client/gui/manage/tags/ManageURLsPanel.h"
#include "tests/client/gui/manage/tags/TaggingTest.h"

namespace tarvel::client {
namespace {

using ManageURLsPanelTest = TaggingTest;

TEST_F(ManageURLsPanelTest, AddsNormalisedURLsAndRemovesOthers) {
    Write(COMBINED_LOCAL_FILE_SERVICE_KEY,
          {{CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{"https://example.com/old"}, {hashes_[0]}}}});
    OnNextDialog([&](wxDialog& dialog) {
        auto& list = Find<BetterListCtrl<std::string>>(dialog);
        auto& input = Find<wxTextCtrl>(dialog);
        EXPECT_EQ(list.GetItemText(0), "https://example.com/old (1)");
        list.SelectAll();
        list.ProcessDeleteAction();

        input.SetValue("example.com/a");
        PressKey(input, WXK_RETURN);
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("Could not parse that URL!")));
        EXPECT_EQ(input.GetValue(), "example.com/a");
        input.SetValue("https://example.com/a?y=2&x=1\nhttps://example.com/c");  // as pasted
        PressKey(input, WXK_RETURN);
        ToClipboard("https://example.com/b\n\nhttps://example.com/a?x=1&y=2");
        Click(dialog, "paste");
        Screenshot(dialog, "manage_urls");
        PressKey(input, WXK_RETURN);
        RunPostedCalls();
    });
    EXPECT_TRUE(ManageInDialog<ManageURLsPanel>(main_frame(), "manage urls for 3 files", context(), ReadFiles()));
    for (const MediaPtr& file : ReadFiles())
        EXPECT_THAT(file->GetLocationsManager()->urls,
                    ElementsAre("https://example.com/a?x=1&y=2", "https://example.com/b", "https://example.com/c"));
}

}  // namespace
}  // namespace tarvel::client

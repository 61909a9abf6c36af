#include <wx/uiaction.h>

#include "client/gui/pages/viewer/CanvasFilterDuplicates.h"
#include "client/gui/pages/viewer/CanvasMediaListFilterArchiveDelete.h"
#include "client/gui/pages/viewer/FullscreenHoverFrameRightDuplicates.h"
#include "client/gui/pages/viewer/FullscreenHoverFrameTop.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "client/media/search/FileSearchContext.h"
#include "tests/client/gui/pages/viewer/ViewerFixture.h"

namespace tarvel::client {

namespace {

using namespace test;

// Real clicks on the buttons that lie over the pictures, several in a row without moving the pointer.
class FilterClicksTest : public ViewerFixture {
protected:
    // Larger than the screen, wide, high and small, in turn.
    MediaResultPtr MakeShape(int number) {
        const wxSize SHAPES[] = {{1700, 1000}, {1500, 90}, {70, 1100}, {30, 40}};
        const wxSize size = SHAPES[number / 2 % std::size(SHAPES)];
        return Read(client().ImportPicture(number, size.x, size.y + number % 2));
    }
    static wxButton& FindButton(wxWindow& hover, const std::string& text) {
        for (wxButton* button : FindAll<wxButton>(hover)) {
            if (button->GetLabelText().utf8_string() == text ||
                button->GetToolTipText().utf8_string().starts_with(text))
                return *button;
        }
        throw std::runtime_error("There is no button: " + text);
    }
    void PointAt(wxWindow& window) {
        const wxRect rect = window.GetScreenRect();
        user_.MouseMove(rect.GetPosition() + rect.GetSize() / 2);
    }
    wxUIActionSimulator user_;
};

TEST_F(FilterClicksTest, ThePairsGetTheDecisionOnTheButton) {
    constexpr struct {
        const char* button;
        DuplicateType type;
        bool deletes_other = false;
    } CHOICES[] = {{"this is better, but keep both", DUPLICATE_MEMBER},
                   {"they are the same quality", DUPLICATE_MEMBER},
                   {"they are related alternates", DUPLICATE_ALTERNATE},
                   {"they are not related", DUPLICATE_FALSE_POSITIVE},
                   {"this is better, and delete the other", DUPLICATE_MEMBER, true}};
    constexpr int NUM_CHOICES = std::size(CHOICES), CLICKS = 4;
    std::map<Hash, Hash> others;
    std::vector<DuplicatePairDecision> pairs;
    for (int i = 0; i < NUM_CHOICES * (CLICKS + 1); ++i) {
        const Hash a = MakeShape(2 * i)->GetHash(), b = MakeShape(2 * i + 1)->GetHash();
        others[a] = b;
        others[b] = a;
        pairs.push_back({DUPLICATE_POTENTIAL, a, b, nullptr});
    }
    context().db().WriteSynchronous(action::duplicate_pair_status, pairs);
    context().options().SetFrameLocation("media_viewer", ClientOptions().GetFrameLocation("media_viewer"));
    auto& filter = *ShowInCanvasFrame<CanvasFilterDuplicates>(
        main_frame(), context(), std::make_shared<FileSearchContext>(LOCAL_FILE_SERVICE_KEY), false);
    WaitUntilReady(filter);
    const auto wait_for_pair = [&] { EXPECT_TRUE(WaitFor([&] { return filter.GetCurrentMedia() != nullptr; })); };

    std::map<Hash, DuplicateType> decisions;
    std::set<Hash> deleted;
    // The pairs that are skipped in the first batch make the second one.
    for (int i = 0; i < NUM_CHOICES; ++i) {
        wait_for_pair();
        PressKey(filter, WXK_UP);
    }
    for (const int clicks : {CLICKS, 1}) {
        for (const auto& choice : CHOICES) {
            PointAt(FindButton(Find<FullscreenHoverFrameRightDuplicates>(filter), choice.button));
            for (int click = 1; click <= clicks; ++click) {
                wait_for_pair();
                const Hash shown = filter.GetCurrentMedia()->GetHash();
                decisions[shown] = decisions[others[shown]] = choice.type;
                if (choice.deletes_other) deleted.insert(others[shown]);
                const bool ends_batch = click == clicks && choice.deletes_other;
                if (ends_batch) {
                    AnswerNextDialog("commit and continue", clicks == 1 ? "1 file will be sent to the trash."
                                                                        : "4 files will be sent to the trash.");
                }
                user_.MouseClick();
                ASSERT_TRUE(WaitFor([&] {
                    return !FindViewer() || !filter.GetCurrentMedia() || filter.GetCurrentMedia()->GetHash() != shown;
                }));
                if (ends_batch) WaitForDialogs();
            }
        }
    }
    ASSERT_TRUE(WaitUntilClosed());
    TakeMessageBoxes();  // that all pairs have been filtered
    for (const auto& [hash, type] : decisions) {
        const auto info = context().db().Read(action::file_duplicate_info, COMBINED_LOCAL_FILE_SERVICE_KEY, hash);
        EXPECT_TRUE(info.counts.contains(type));
        EXPECT_EQ(Read(hash)->GetLocationsManager()->IsTrashed(), deleted.contains(hash));
    }
    EXPECT_EQ(decisions.size(), others.size());
}

}  // namespace

}  // namespace tarvel::client

#include "client/downloader/seeds/GallerySeed.h"
#include "client/downloader/seeds/GallerySeedLog.h"
#include "client/gui/editors/importing/GallerySeedLogButton.h"
#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "tests/support/gui/ReportLists.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;

class GallerySeedLogWidgetsTest : public WindowTest {
protected:
    GallerySeedLogButton& ShowControl(GalleryLogAccess access) {
        auto seed = std::make_shared<GallerySeed>("https://a.localhost/1");
        seed->SetStatus(STATUS_ERROR, "first line\nsecond line");
        log_->AddGallerySeeds({seed});
        auto* control = new GallerySeedLogStatusControl(NewFrame(), context(), access);
        control->SetGallerySeedLog(log_);
        Show(control);
        return Find<GallerySeedLogButton>(*control);
    }

    const GallerySeedLogPtr log_ = std::make_shared<GallerySeedLog>();
};

TEST_F(GallerySeedLogWidgetsTest, ImportsAllURLsOrNone) {
    GallerySeedLogButton& button = ShowControl({.can_generate_more_pages = true});
    ToClipboard("https://a.localhost/2\nno url");
    ChooseFromNextMenu({"import new urls", "from clipboard"});
    PressKey(button, WXK_F10, wxMOD_SHIFT);
    ASSERT_TRUE(WaitFor([] { return TakeMessageBoxes() == std::vector<std::string>{"Could not import!"}; }));
    Settle();
    EXPECT_EQ(client().TakeErrors().size(), 1);
    EXPECT_EQ(log_->size(), 1);

    ToClipboard("https://a.localhost/1\n https://a.localhost/2 \n\nhttps://a.localhost/3");
    ChooseFromNextMenu({"import new urls", "from clipboard"});
    AnswerNextDialog("only add new urls", "Of the 3 URLs you mean to add, 1 are already");
    AnswerNextDialog("just check what I am adding");
    button.ShowMenu();
    EXPECT_TRUE(WaitFor([&] { return log_->size() == 3; }));
}

TEST_F(GallerySeedLogWidgetsTest, AReadOnlyLogCanOnlyBeExportedAndSkipped) {
    GallerySeedLogButton& button = ShowControl({.read_only = true});
    OnNextMenu([](wxMenu& menu) { EXPECT_THAT(GetMenuLabels(menu), ElementsAre("export all urls")); });
    button.ShowMenu();

    Click(button);
    wxWindow& list = *FindTopLevelWindow("gallery import log");
    WaitUntilPainted(list);
    EXPECT_THAT(GetListColumn(list, 5), ElementsAre("first line"));
    SelectListRows(list, {"0"});
    OnNextMenu([](wxMenu& menu) {
        EXPECT_THAT(GetMenuLabels(menu), ElementsAre("copy urls", "copy notes", "-", "open urls", "-", "skip"));
        ChooseMenuItem(menu, {"skip"});
    });
    ShowListMenu(list);
    log_->AddGallerySeeds({std::make_shared<GallerySeed>("https://a.localhost/2")});
    Settle();
    EXPECT_THAT(GetListColumn(list, 2), ElementsAre("skipped", ""));
}

}  // namespace
}  // namespace tarvel::client

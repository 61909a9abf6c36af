#include <wx/notebook.h>

#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "tests/support/downloader/TestSiteDefinitions.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/ReportLists.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;

class DownloaderDefaultsTest : public PagesTest {
protected:
    DownloaderDefaultsTest() {
        domains().SetGUGs({});
        domains().SetURLClasses({});
        AddTestSiteDefinitions(domains(), site_);
    }

    NetworkDomainManager& domains() { return context().domain_manager(); }

    TestSite site_;
};

TEST_F(DownloaderDefaultsTest, PastesAndClearsTheTagOptionsOfLinkedClasses) {
    domains().AddURLClasses({std::make_shared<URLClass>("unlinked post")});
    TagImportOptions options;
    options.services[DEFAULT_LOCAL_TAG_SERVICE_KEY].get_tags = true;

    OnNextDialog([&](wxDialog& dialog) {
        ASSERT_THAT(GetListColumn(dialog, 1), ElementsAre("post url", "watchable url"));
        const std::vector<std::string> names = GetListColumn(dialog);
        SelectListRows(dialog, names);
        ToClipboard("[1, 2");
        Click(dialog, "paste");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre("I could not understand what was in the clipboard"));
        ToClipboard(options.DumpToString());
        Click(dialog, "paste");

        SelectListRows(dialog, {names[1]});
        AnswerNextDialog("yes");
        Click(dialog, "clear");
        EXPECT_THAT(GetListColumn(dialog, 2), ElementsAre("yes", ""));
        Screenshot(dialog, "default_tag_import_options");
        Click(dialog, "apply");
    });
    ChooseFromMenuBar(MenuName::NETWORK, {"downloaders", "manage default tag import options"});
    Settle();
    EXPECT_EQ(client().TakeErrors().size(), 1);
    EXPECT_EQ(domains().GetDefaultTagImportOptionsForURL(site_.GetPostURL(1))->DumpToString(), options.DumpToString());
}

TEST_F(DownloaderDefaultsTest, ClosingTheQuestionLeavesTheRemainingRows) {
    domains().SetURLClassKeysToDisplay({});
    OnNextDialog([](wxDialog& dialog) {
        SelectListRows(dialog, {"test site search"});
        AnswerNextDialog("no", "Show \"test site search\" in the main selector list?");
        Click(dialog, "edit");

        Find<wxNotebook>(dialog).SetSelection(1);
        wxWindow& page = *Find<wxNotebook>(dialog).GetCurrentPage();
        SelectListRows(page, GetListColumn(page));
        AnswerNextDialog("yes");
        CancelNextDialog();
        Click(page, "edit");
        Click(dialog, "apply");
    });
    ChooseFromMenuBar(MenuName::NETWORK, {"downloaders", "manage downloader and url display"});
    EXPECT_THAT(domains().GetGUGKeysToDisplay(), testing::IsEmpty());
    EXPECT_EQ(domains().GetURLClassKeysToDisplay().size(), 1);
}

}  // namespace
}  // namespace tarvel::client

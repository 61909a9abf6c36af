#include "client/controller/sessions/SessionStore.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/importers/URLsImport.h"
#include "client/gui/shell/SessionKeeper.h"
#include "client/gui/shell/URLRouter.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "foundation/base/Clock.h"
#include "tests/support/downloader/TestSiteDefinitions.h"
#include "tests/support/gui/PagesTest.h"

namespace tarvel::client {
namespace {

using namespace test;

using URLRouterTest = PagesTest;

struct : Clock {
    double Now() const override { return Clock::Now() + 600; }
} later;  // static, as another thread may be asking it for the time when a test ends

TEST_F(URLRouterTest, CopiedURLsOfTheChosenKindsOpenPagesInTheBackground) {
    TestSite site;
    AddTestSiteDefinitions(context().domain_manager(), site);
    const std::string thread = site.GetThreadURL(site.AddThread("sunsets"));
    const auto copy = [&](const std::string& text) {
        ToClipboard(text);
        frame().url_router().REPEATINGClipboardWatcher();
        Settle();
        return DescribeTabs();
    };
    const std::string text = fmt::format("http is a word\nhttps://unknown.localhost/\nsee {0}\n{0}", thread);
    EXPECT_EQ(copy(text), "files*");

    context().options().SetBoolean("watch_clipboard_for_other_recognised_urls", true);
    EXPECT_EQ(copy(text), "files*");
    EXPECT_EQ(copy(site.GetPostURL(site.AddPost({}))), "files*, url import");

    context().options().SetBoolean("watch_clipboard_for_watcher_urls", true);
    EXPECT_EQ(copy(text), "files*, url import, watcher");
    notebook().ClosePage(notebook().GetMediaPages().back(), PagesNotebook::Close::WITHOUT_ASKING);
    EXPECT_EQ(copy(text), "files*, url import");  // the same text again
}

TEST_F(URLRouterTest, EachDroppedURLIsImported) {
    TestSite site;
    AddTestSiteDefinitions(context().domain_manager(), site);
    const std::string a = site.GetPostURL(site.AddPost({})), b = site.GetPostURL(site.AddPost({}));
    frame().url_router().ImportURLFromDragAndDrop(fmt::format("two posts:\r\n{}\r\n  {}\n", a, b));
    ASSERT_TRUE(WaitFor([&] { return DescribeTabs() == "files, url import*"; }));
    const auto import = frame().GetCurrentPage()->GetManagementController()->GetVariable<URLsImport>("urls_import");
    EXPECT_EQ(import->GetFileSeedCache()->GetFileSeedCount(), 2);
}

TEST_F(URLRouterTest, URLsThatWaitForAMinimisedWindowOutliveTheClient) {
    TestSite site;
    AddTestSiteDefinitions(context().domain_manager(), site);
    frame().Iconize();
    ASSERT_TRUE(WaitFor([&] { return frame().IsIconized(); }));
    for (const std::string& url : {site.GetPostURL(site.AddPost({})), site.GetThreadURL(site.AddThread("sunsets"))}) {
        EXPECT_THAT(frame().url_router().ImportURLFromAPI({.url = url}).text, testing::HasSubstr("It is queued"));
    }
    frame().session_keeper().SaveLastSession();
    const auto get_catalogue = [&] { return frame().sessions().GetCatalogue(); };
    ASSERT_TRUE(WaitFor([&] { return get_catalogue()->names.contains(LAST_SESSION_NAME); }));
    EXPECT_EQ(frame().sessions().Load(LAST_SESSION_NAME).size(), 3u) << "a power cut would lose them";
    const ScopedClock scoped(later);
    Restart();
    EXPECT_EQ(DescribeTabs(), "files*, url import, watcher");
    EXPECT_THAT(get_catalogue()->backup_timestamps, testing::IsEmpty()) << "no save costs a backup without a change";
}

}  // namespace
}  // namespace tarvel::client

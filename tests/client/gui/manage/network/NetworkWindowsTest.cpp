#include <fstream>

#include "client/controller/Controller.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/gui/editors/sites/EditNetworkContextPanel.h"
#include "client/gui/manage/network/ReviewThreads.h"
#include "client/gui/widgets/inputs/BarChartBandwidthHistory.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/ReportLists.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

const NetworkContext SITE = NetworkContext::STATICGenerateForDomain("a.localhost");

class NetworkWindowsTest : public PagesTest {
protected:
    wxWindow& GetFrame(const std::string& title) {
        wxWindow* window = FindTopLevelWindow(title);
        if (!window) throw std::runtime_error("No such window: " + title);
        WaitUntilPainted(*window);
        return *window;
    }

    wxWindow& Open(const std::string& item, const std::string& title) {
        ChooseFromMenuBar(MenuName::NETWORK, {"data", item});
        return GetFrame(title);
    }

    // Returns the message that answers the import.
    std::string ImportCookies(wxWindow& window, const std::string& text) {
        const std::filesystem::path path = folder_.path() / "cookies.txt";
        std::ofstream(path) << text;
        AnswerNextChooser({path});
        Click(window, "import cookies.txt (drag and drop also works!)");
        std::vector<std::string> messages;
        EXPECT_TRUE(WaitFor([&] { return !(messages = TakeMessageBoxes()).empty(); }));
        return messages.at(0);
    }
};

TEST_F(NetworkWindowsTest, BandwidthShowsUsageAndTheRulesInForce) {
    NetworkBandwidthManager& manager = context().bandwidth_manager();
    manager.ReportRequestUsed({GLOBAL_NETWORK_CONTEXT, SITE});
    manager.ReportDataUsed({GLOBAL_NETWORK_CONTEXT, SITE}, 3 << 20);
    manager.SetRules(SITE, BandwidthRules({{BANDWIDTH_TYPE_DATA, 86400, 2 << 20}}));
    wxWindow& all = Open("review bandwidth usage", "review bandwidth");
    EXPECT_THAT(GetListColumn(all), ElementsAre("global", "web domain: a.localhost"));
    EXPECT_THAT(GetListColumn(all, 3), ElementsAre("3.0MB in 1 requests", "3.0MB in 1 requests"));
    EXPECT_THAT(GetListColumn(all, 7), ElementsAre("", Not("")));
    Screenshot(all, "review_bandwidth");

    SelectListRows(all, {SITE.ToString()});
    ActivateListRows(all);
    wxWindow& one = GetFrame("review bandwidth for web domain: a.localhost");
    EXPECT_THAT(GetTexts(one), HasSubstr("has its own rules"));
    Screenshot(one, "review_context_bandwidth");
    OnNextDialog([](wxDialog& dialog) {
        SelectListRows(dialog, GetListColumn(dialog));
        AnswerNextDialog("yes");
        Click(dialog, "delete");
        Click(dialog, "apply");
    });
    Click(one, "edit rules");
    EXPECT_THAT(GetTexts(one), testing::AllOf(HasSubstr("uses default rules"), HasSubstr("2.0GB")));

    SelectListRows(all, GetListColumn(all));
    AnswerNextDialog("yes");
    Click(all, "delete selected history");
    EXPECT_THAT(GetListColumn(all, 3), ElementsAre("0B in 0 requests"));
    Click(all, "show all");
    EXPECT_THAT(GetListColumn(all, 4), ElementsAre(""));
}

TEST_F(NetworkWindowsTest, TheChartsUnitIsTheLargestThatIsExceeded) {
    EXPECT_EQ(BarChartBandwidthHistory::ChooseUnit({{"2024-01", 1024}}).name, "B");
    EXPECT_EQ(BarChartBandwidthHistory::ChooseUnit({{"2024-01", 2 << 20}, {"2024-02", 3LL << 30}}).name, "GB");

    BarChartBandwidthHistory::MonthlyUsage usage;
    for (int i = 0; i < 30; ++i)
        usage.emplace_back(fmt::format("{}-{:02}", 2022 + i / 12, i % 12 + 1), (i * 7 % 11) << 27);
    auto* chart = new BarChartBandwidthHistory(NewFrame(), usage);
    Show(chart);
    Screenshot(*chart, "bandwidth_chart");
}

TEST_F(NetworkWindowsTest, CookiesAreImportedWholeAndEditedInTheLiveSession) {
    wxWindow& all = Open("review session cookies", "review session cookies");
    const std::string good =
        "# Netscape HTTP Cookie File\n"
        "#HttpOnly_.a.localhost\tTRUE\t/\tTRUE\t0\tsid\tsecret\n"
        "b.localhost\tFALSE\t/\tFALSE\t99999999999\tseen\t\n";
    EXPECT_THAT(ImportCookies(all, good + "not a cookie"), HasSubstr("failed to load"));
    Settle();
    EXPECT_EQ(client().TakeErrors().size(), 1);
    EXPECT_THAT(GetListColumn(all), IsEmpty());
    EXPECT_EQ(ImportCookies(all, good + "b.localhost\tFALSE\t/\tFALSE\t5\texpired\t\n"), "Added 2 cookies!");
    EXPECT_THAT(GetListColumn(all, 2), ElementsAre("session", HasSubstr("expires in")));

    SelectListRows(all, {SITE.ToString()});
    Click(all, "review");
    wxWindow& one = GetFrame("review session for web domain: a.localhost");
    auto edit = [&](size_t box, const char* text) {
        SelectListRows(one, {"sid"});
        OnNextDialog([=](wxDialog& dialog) {
            Find<wxTextCtrl>(dialog, box).SetValue(text);
            Screenshot(dialog, "edit_cookie");
            Click(dialog, "apply");
        });
        Click(one, "edit");
    };
    edit(1, "changed");
    EXPECT_THAT(context().session_manager().GetSession(SITE)->cookies.GetCookies(),
                ElementsAre(Cookie{.name = "sid", .value = "changed", .domain = ".a.localhost", .secure = true}));
    edit(0, "other");
    EXPECT_THAT(GetListColumn(one), ElementsAre("other", "sid"));

    SelectListRows(one, {"other", "sid"});
    AnswerNextDialog("yes");
    Click(one, "delete");
    Click(all, "refresh");
    EXPECT_THAT(GetListColumn(all), ElementsAre("web domain: b.localhost"));

    AnswerNextDialog("apply");
    Click(all, "create new");
    EXPECT_THAT(GetListColumn(all, 1), ElementsAre("0", "1", "0"));
}

TEST_F(NetworkWindowsTest, JobsAreListedWithoutTheSecretsOfLogins) {
    context().network_engine().PausePlayNewJobs();
    auto job = std::make_shared<NetworkJob>("GET", "http://127.0.0.1:9/login?password=secret");
    job->SetForLogin(true);
    context().network_engine().AddJob(job);
    EXPECT_THAT(GetListColumn(Open("review current network jobs", "review network jobs"), 1),
                ElementsAre(testing::AllOf(HasSubstr("/login"), Not(HasSubstr("secret")))));

    auto* threads = new ReviewThreads(NewFrame(), client().controller());
    Show(threads);
    EXPECT_THAT(GetListColumn(*threads, 1), Contains("job scheduler"));
}

TEST_F(NetworkWindowsTest, AHeaderIsStoredForTheChosenContext) {
    const auto other_site = NetworkContext::STATICGenerateForDomain("b.localhost");
    context().domain_manager().SetNetworkContextsToCustomHeaderDicts({{other_site, {{"X", {}}}}});
    OnNextDialog([&](wxDialog& dialog) {
        for (const auto& [value, domain] :
             {std::pair("second", "a.localhost"), {"first", " https://www.A.localhost/account "}}) {
            OnNextDialog([value, domain](wxDialog& header) {
                OnNextDialog([domain](wxDialog& chooser) {
                    auto& panel = Find<EditNetworkContextPanel>(chooser);
                    Find<wxTextCtrl>(panel).SetValue(domain);
                    Choose(Find<wxChoice>(panel), "global");
                    EXPECT_EQ(panel.GetValue(), GLOBAL_NETWORK_CONTEXT);
                    Choose(Find<wxChoice>(panel), "web domain");
                    Screenshot(chooser, "edit_network_context");
                    Click(chooser, "apply");
                });
                Click(header, "web domain: example.com");
                Find<wxTextCtrl>(header, 1).SetValue(value);
                Click(header, "apply");
            });
            Click(dialog, "add");
            EXPECT_THAT(GetListColumn(dialog), ElementsAre(SITE.ToString(), other_site.ToString()));
        }
        Click(dialog, "apply");
    });
    ChooseFromMenuBar(MenuName::NETWORK, {"data", "manage http headers"});
    EXPECT_EQ(context().domain_manager().GetHeaders({SITE}), (HeaderMap{{"Authorization", "first"}}));
}

}  // namespace
}  // namespace tarvel::client

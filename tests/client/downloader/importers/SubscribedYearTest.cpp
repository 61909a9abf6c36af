#include <list>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/downloader/importers/ImportDaemons.h"
#include "client/downloader/importers/Subscription.h"
#include "client/downloader/network/NetworkEngine.h"
#include "tests/support/downloader/ImporterTest.h"

namespace tarvel::client {
namespace {

using test::TestSite;
using test::WebAnswer;

constexpr int64_t DAY = 86400;

using SubscribedYear = ImporterTest;

// Three sites refuse, change and go away in every way that they have, each at other times. Before that, the drive of
// the library is away for weeks. No file may be lost, and one query of each that is refused for good must hold up no
// other.
TEST_F(SubscribedYear, BringsEveryFileThroughAllRefusals) {
    tick_length_ = 5;
    const WebAnswer robots{.body = "<html><h1>Are you a robot?</h1></html>"};
    const WebAnswer busy{.status = 429, .headers = {{"Retry-After", "40"}}};
    const WebAnswer busy_for_long{.status = 503, .headers = {{"Retry-After", "90000"}}};
    const struct {
        int first_day, last_day;
        const char* pattern;
        WebAnswer answer;
        int times = TestSite::ALWAYS;  // each day
    } troubles[] = {
        {20, 22, "*", WebAnswer::Status(500)},
        {40, 43, "/file/*", WebAnswer::Status(403)},
        {60, 62, "/post/*", robots},
        {80, 82, "/gallery*", robots},
        {100, 103, "/gallery*", WebAnswer::Status(401)},
        {120, 123, "*", {.raw = ""}},
        {150, 190, "/file/*", busy, 1},
        {200, 202, "/gallery*", busy_for_long},
        {210, 212, "/file/*", busy_for_long},
        {230, 250, "/post/*", WebAnswer::Status(502), 2},
        {260, 263, "*", WebAnswer::Status(422)},
    };

    std::list<TestSite> sites(3);
    std::map<std::string, int> num_posts;  // by query
    for (int number = 0; TestSite & site : sites) {
        gug_ = test::AddTestSiteDefinitions(engine_->domain_manager(), site);
        const std::string name = fmt::format("site {}", ++number);
        auto subscription = std::make_shared<Subscription>(name, gug_);
        Subscription::Settings settings = subscription->ToTuple();
        settings.checker_options =
            std::make_shared<CheckerOptions>(1, 10 * DAY, 10 * DAY, CheckerOptions::Velocity{1, 300 * DAY});
        for (int query = 0; query < 10; ++query) {
            settings.queries.push_back(std::make_shared<SubscriptionQuery>(fmt::format("q{}", query)));
            site.AddPost({.tags = {fmt::format("q{}", query)}});
            ++num_posts[fmt::format("{} q{}", name, query)];
        }
        settings.queries.push_back(std::make_shared<SubscriptionQuery>("refused"));
        subscription->SetTuple(settings);
        db_->WriteSynchronous(action::write_serialisable, StoredObject::From(*subscription));
    }

    for (int day = 0; day < 365; day += 3) {  // the client is started every third day
        for (int number = 0; TestSite & site : sites) {
            ++number;
            site.ClearAlterations();
            for (const auto& trouble : troubles) {
                const int day_here = day - 20 * number;
                if (day_here < trouble.first_day || day_here > trouble.last_day) continue;
                site.Alter(trouble.pattern, [&](WebAnswer& answer) { answer = trouble.answer; }, trouble.times);
            }
            site.Fail("/gallery?page=1&tags=refused", 400);
            if (day > 330 || day % 2 != 0) continue;
            const std::string query = fmt::format("q{}", day / 6 % 10);
            site.AddPost({.tags = {query}});
            ++num_posts[fmt::format("site {} {}", number, query)];
        }
        const bool drive_is_away = day > 0 && day < 40;
        if (drive_is_away) std::filesystem::rename(location_, folder_ / "away");
        RunWhileTimePasses(DAEMONSynchroniseSubscriptions);
        if (drive_is_away) std::filesystem::rename(folder_ / "away", location_);
        clock_.Advance(3 * DAY);
    }

    for (int number = 1; number <= 3; ++number) {
        const auto subscription = ExpectSerialisable<Subscription>(
            db_->Read(action::serialisable_named, SERIALISABLE_TYPE_SUBSCRIPTION, fmt::format("site {}", number), {})
                .at(0));
        for (const auto& query : subscription->GetQueries()) {
            const std::string name = fmt::format("site {} {}", number, query->GetQueryText());
            const FileSeedCache& files = *query->GetFileSeedCache();
            EXPECT_EQ(num_posts[name], files.GetFileSeedCount(STATUS_SUCCESSFUL_AND_NEW) +
                                           files.GetFileSeedCount(STATUS_SUCCESSFUL_BUT_REDUNDANT))
                << name << ": " << files.GetStatus().status;
            EXPECT_EQ(query->GetQueryText() == "refused", query->IsDead()) << name;
        }
    }
    const std::vector<std::string> shown = shown_.Get();
    EXPECT_EQ(
        3, std::ranges::count_if(shown, [](const std::string& text) { return text.find("over a week") != text.npos; }));
}

}  // namespace
}  // namespace tarvel::client

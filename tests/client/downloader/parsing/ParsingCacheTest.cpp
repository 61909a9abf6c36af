#include <future>

#include <gtest/gtest.h>

#include "client/downloader/parsing/ParseFormula.h"
#include "client/downloader/parsing/ParsingCache.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

TEST(ParsingCache, KeepsWhatIsInUse) {
    test::TestClock clock;
    ParsingCache cache;
    auto page = cache.GetJSON("[1]");
    EXPECT_EQ(*page, ToJsonList(1));
    clock.Advance(9);
    EXPECT_EQ(cache.GetJSON("[1]"), page);
    clock.Advance(9);
    cache.CleanCache();
    EXPECT_EQ(cache.GetJSON("[1]"), page);
    clock.Advance(11);
    cache.CleanCache();
    EXPECT_NE(cache.GetJSON("[1]"), page);
    EXPECT_THROW(cache.GetJSON("["), SerialisationException);
}

// Each page of hours of downloads would stay in memory.
TEST(ParsingCache, ForgetsPagesAlsoAfterTheClockWasSetBack) {
    test::TestClock clock;
    ParsingCache cache;
    clock.SetError(7200);
    cache.CleanCache();
    const std::weak_ptr page = cache.GetJSON("[1]");
    clock.SetError(0);
    clock.Advance(60);
    cache.CleanCache();
    EXPECT_TRUE(page.expired());
}

// The documents of a few hostile pages would exhaust the memory together.
TEST(ParsingCache, LargePagesWaitForOneAnother) {
    const auto find_links = [](const std::string& page) { return MakeDefaultParseFormula()->ParseTexts({}, page); };
    const std::vector<std::string> links{"a"};
    const std::string usual = "<a href=a>", large = usual + std::string(1 << 20, ' ');

    auto held = std::make_unique<LargePage>(std::string(1 << 24, ' '));
    auto waiting = std::async(std::launch::async, find_links, large);
    EXPECT_EQ(std::async(std::launch::async, find_links, usual).get(), links);
    EXPECT_EQ(find_links(large), links) << "part of the page in work";
    EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    held.reset();
    EXPECT_EQ(waiting.get(), links);
}

}  // namespace
}  // namespace tarvel::client

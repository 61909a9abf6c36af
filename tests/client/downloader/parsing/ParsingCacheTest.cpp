#include <gtest/gtest.h>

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

}  // namespace
}  // namespace tarvel::client

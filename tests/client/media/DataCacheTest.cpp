#include <gtest/gtest.h>

#include "client/media/rendering/DataCache.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

struct Data {
    int64_t size;
    int64_t GetEstimatedMemoryFootprint() const { return size; }
};

std::string Keys(const DataCache<Data>& cache) {
    std::string keys;
    for (const char* key : {"a", "b", "c", "d"}) keys += cache.HasData(Hash(key)) ? key : "";
    return keys;
}

TEST(DataCache, EvictsTheLeastRecentlyUsedBeforeAdding) {
    DataCache<Data> cache(25);
    for (const char* key : {"a", "b", "c"}) cache.AddData(Hash(key), std::make_shared<Data>(10));
    EXPECT_EQ(Keys(cache), "abc");
    cache.GetData(Hash("a"));
    EXPECT_EQ(cache.AddData(Hash("b"), std::make_shared<Data>(99))->size, 10);  // neither replaced nor refreshed
    cache.AddData(Hash("d"), std::make_shared<Data>(10));
    EXPECT_EQ(Keys(cache), "acd");
    EXPECT_THROW(cache.GetData(Hash("b")), DataMissing);

    cache.GetData(Hash("d"))->size = 100;
    cache.GetData(Hash("d"));
    cache.AddData(Hash("b"), std::make_shared<Data>(1));
    EXPECT_EQ(Keys(cache), "b");
    EXPECT_EQ(cache.GetTotalEstimatedMemoryFootprint(), 1);
}

TEST(DataCache, ForgetsWhatWasNotUsedWithinTheTimeout) {
    test::TestClock clock;
    DataCache<Data> cache(100, 60);
    for (const char* key : {"a", "b"}) cache.AddData(Hash(key), std::make_shared<Data>(10));
    clock.Advance(40);
    cache.GetIfHasData(Hash("a"));
    clock.Advance(40);
    cache.MaintainCache();
    EXPECT_EQ(Keys(cache), "a");
}

}  // namespace
}  // namespace tarvel::client

#include <gmock/gmock.h>

#include "foundation/base/BigJobPauser.h"
#include "foundation/base/Collections.h"

using namespace tarvel;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

class SteppedClock : public Clock {
public:
    double Precise() const override { return time; }
    void Sleep(double seconds) override { time += seconds; }
    double time = 0;
};

std::vector<int> Numbers(int count) {
    std::vector<int> result;
    for (int i = 0; i < count; ++i) result.push_back(i);
    return result;
}

}  // namespace

TEST(Collections, SetsAndLists) {
    using Set = std::set<int>;
    EXPECT_THAT(IntelligentMassIntersect(std::vector<Set>{{1, 2, 3}, {2, 3}, {3, 4}}), ElementsAre(3));
    EXPECT_THAT(IntelligentMassIntersect(std::vector<Set>{{1, 2}, {}, {1}}), IsEmpty());
    EXPECT_THAT(IntelligentMassIntersect(std::vector<Set>{}), IsEmpty());
    EXPECT_THAT(MassUnion(std::vector<std::vector<int>>{{3, 1}, {1}, {}}), ElementsAre(1, 3));
    EXPECT_THAT(DedupeList<std::string>({"b", "a", "b"}), ElementsAre("b", "a"));
    const std::vector<std::pair<std::string, int>> pairs = {{"b", 2}, {"a", 9}, {"b", 1}};
    EXPECT_THAT(BuildKeyToListDict(pairs), ElementsAre(Pair("a", ElementsAre(9)), Pair("b", ElementsAre(2, 1))));
    EXPECT_THAT(BuildKeyToSetDict(pairs), ElementsAre(Pair("a", ElementsAre(9)), Pair("b", ElementsAre(1, 2))));
    EXPECT_EQ(SplayListForDB(std::set<int64_t>{3, 12}), "(3,12)");
    EXPECT_EQ(SplayListForDB(std::set<int64_t>{}), "()");
    EXPECT_THAT(SplitListIntoChunks(Set{1, 2, 3}, 2), ElementsAre(ElementsAre(1, 2), ElementsAre(3)));
    EXPECT_EQ(IterateHexPrefixes().front(), "00");
    EXPECT_EQ(IterateHexPrefixes()[0x1a], "1a");
    EXPECT_EQ(IterateHexPrefixes().back(), "ff");
}

TEST(Collections, ChunksAdaptToTheTimeLeft) {
    SteppedClock clock;
    ScopedClock scoped(clock);
    ItemSource<int> source(Numbers(1000));
    std::vector<size_t> sizes;
    int next = 0;
    // 10 items a second, for 20 seconds.
    for (std::vector<int>& chunk : SplitIteratorIntoAutothrottledChunks(source, 5, 20)) {
        sizes.push_back(chunk.size());
        for (int item : chunk) EXPECT_EQ(item, next++);
        clock.time += static_cast<double>(chunk.size()) / 10;
        if (sizes.size() == 6) break;
    }
    EXPECT_THAT(sizes, ElementsAre(5, 20, 80, 95, 1, 1));
    // A later call goes on where this one stopped; work that takes no time lets the chunks grow.
    sizes.clear();
    for (std::vector<int>& chunk : SplitIteratorIntoAutothrottledChunks(source, 100, 1000)) {
        EXPECT_EQ(chunk.front(), next);
        next += static_cast<int>(chunk.size());
        sizes.push_back(chunk.size());
    }
    EXPECT_THAT(sizes, ElementsAre(100, 400, 298));
    EXPECT_TRUE(source.IsFinished());
}

TEST(Collections, MappingsAreCutByTheirHashes) {
    MappingSource<std::string, int> source({{"none", {}}, {"a", {1, 2, 3, 4, 5}}, {"b", {6}}, {"c", {7, 8}}});
    EXPECT_THAT(source.Pull(4), ElementsAre(Pair("a", ElementsAre(1, 2, 3, 4))));
    EXPECT_THAT(source.Pull(3),
                ElementsAre(Pair("a", ElementsAre(5)), Pair("b", ElementsAre(6)), Pair("c", ElementsAre(7))));
    EXPECT_FALSE(source.IsFinished());
    EXPECT_THAT(source.Pull(9), ElementsAre(Pair("c", ElementsAre(8))));
    EXPECT_TRUE(source.IsFinished());
    EXPECT_THAT(source.Pull(9), IsEmpty());
}

TEST(Collections, PauserRestsOncePerPeriod) {
    SteppedClock clock;
    ScopedClock scoped(clock);
    BigJobPauser pauser(10, 0.5);
    for (int i = 0; i < 100; ++i) {
        clock.time += 1;
        pauser.Pause();
    }
    EXPECT_DOUBLE_EQ(clock.time, 100 + 9 * 0.5);
}

#include <gmock/gmock.h>

#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/Metadata.h"
#include "tests/support/TestClock.h"

namespace tarvel::repository {
namespace {

constexpr int64_t NOW = 1'600'000'000;

Hash MakeHash(int number) {
    return Bytes(std::string(1, static_cast<char>(number)));
}

class MetadataTest : public testing::Test {
protected:
    MetadataTest() { RegisterNetworkObjects(); }

    test::TestClock clock{NOW};
    Metadata metadata;
};

TEST_F(MetadataTest, GrowsByPeriods) {
    EXPECT_EQ(metadata.GetNextUpdateBegin(), NOW);
    EXPECT_TRUE(metadata.UpdateDue(true)) << "never synchronised";
    EXPECT_EQ(metadata.GetNextUpdateDueString(), "have not yet synced metadata");
    EXPECT_EQ(metadata.GetUpdateInfo(), (std::pair<size_t, std::string>(0, "have not yet synchronised")));

    metadata.AppendUpdate({}, 0, NOW, NOW + 100000);
    EXPECT_EQ(metadata.GetNextUpdateIndex(), 1);
    EXPECT_EQ(metadata.GetNextUpdateBegin(), NOW + 1);

    struct {
        int64_t time;
        bool due, due_for_client;
        const char *text, *client_info;
    } cases[] = {
        {NOW + 99000, false, false, "next update due in 16 minutes 50 seconds",
         "metadata synchronised up to 1 day 3 hours ago, next update due in 36 minutes 40 seconds"},
        {NOW + 100010, false, false, "next update due now",
         "metadata synchronised up to 1 day 3 hours ago, next update due in 19 minutes 50 seconds"},
        {NOW + 100011, true, false, "next update due imminently",
         "metadata synchronised up to 1 day 3 hours ago, next update due in 19 minutes 49 seconds"},
        {NOW + 101201, true, true, "next update due imminently",
         "metadata synchronised up to 1 day 4 hours ago, next update due imminently"},
    };
    for (const auto& [time, due, due_for_client, text, client_info] : cases) {
        clock.Set(static_cast<double>(time));
        EXPECT_EQ(metadata.UpdateDue(), due) << text;
        EXPECT_EQ(metadata.UpdateDue(true), due_for_client) << text;
        EXPECT_EQ(metadata.GetNextUpdateDueString(), text);
        EXPECT_EQ(metadata.GetUpdateInfo(true).second, client_info);
    }
}

TEST_F(MetadataTest, ClientsMergeSlices) {
    for (int i = 0; i < 8; ++i) metadata.AppendUpdate({MakeHash(i), MakeHash(100 + i)}, i * 10, i * 10 + 9, 1000 + i);
    auto slice = metadata.GetSlice(5);
    EXPECT_THAT(slice->GetUpdateIndicesAndTimes(),
                testing::ElementsAre(std::tuple(5, 50, 59), std::tuple(6, 60, 69), std::tuple(7, 70, 79)));
    EXPECT_FALSE(slice->HasUpdateHash(MakeHash(4)));
    EXPECT_TRUE(slice->HasUpdateHash(MakeHash(105)));

    Metadata client;
    client.UpdateFromSlice(*metadata.GetSlice(0)->GetSlice(0));
    client.UpdateFromSlice(*slice);
    EXPECT_EQ(client.DumpToString(), metadata.DumpToString());
    EXPECT_EQ(client.GetNumUpdateHashes(), 16u);
    EXPECT_EQ(client.GetEarliestTimestampForTheseHashes({MakeHash(6), MakeHash(103)}), 39);
    EXPECT_EQ(client.GetEarliestTimestampForTheseHashes({MakeHash(99)}), 0);
    EXPECT_THAT(client.GetUpdateHashes(3), testing::ElementsAre(MakeHash(3), MakeHash(103)));
    EXPECT_THROW(client.GetUpdateHashes(8), DataMissing);

    // An update that the server made anew replaces the old one, hashes included.
    Metadata remade;
    remade.AppendUpdate({MakeHash(50)}, 0, 9, 1);
    client.UpdateFromSlice(remade);
    EXPECT_FALSE(client.HasUpdateHash(MakeHash(0)));
    EXPECT_TRUE(client.HasUpdateHash(MakeHash(50)));
}

TEST_F(MetadataTest, StoredForm) {
    metadata.AppendUpdate({}, 0, 9, 20);
    metadata.AppendUpdate({MakeHash(10), MakeHash(11)}, 10, 19, 30);
    const char* stored = R"([37, 1, [[[0, [], 0, 9], [1, ["0a", "0b"], 10, 19]], 30]])";
    EXPECT_EQ(metadata.DumpToString(), stored);
    EXPECT_EQ(metadata.Duplicate()->DumpToString(), stored);
    EXPECT_TRUE(metadata.Duplicate()->HasUpdateHash(MakeHash(11)));

    for (const char* impossible :
         {"[37, 1, [[], 9223372036854775807]]", "[37, 1, [[[0, [], 0, 9223372036854775807]], 0]]"}) {
        EXPECT_THROW(CreateFromString(impossible), SerialisationException) << impossible;
    }
}

}  // namespace
}  // namespace tarvel::repository

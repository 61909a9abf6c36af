#include "foundation/files/tag_archives/TarvelTagArchive.h"
#include "foundation/files/tag_archives/TarvelTagPairArchive.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

const Hash A(std::string(32, 'a')), B(std::string(32, 'b')), C(std::string(32, 'c'));

TEST(TagArchive, KeepsMappingsAndNamespaces) {
    test::TemporaryFolder folder;
    const std::string path = folder / "my.tags.db";
    {
        TarvelTagArchive archive(path);
        archive.AddMappings(A, {"series:foo", "bar"});
        archive.AddMapping(A, "bar");
        archive.AddMapping(B, "::)");
        archive.BeginBigJob();
        archive.SetMappings(C, {"x"});
        archive.SetMappings(C, {"y"});
        archive.CommitBigJob();
        archive.DeleteMappings(B);
        archive.DeleteMapping(A, "unknown");
        archive.Optimise();
    }
    TarvelTagArchive archive(path);
    EXPECT_EQ(archive.GetName(), "my");
    EXPECT_THAT(archive.GetNamespaces(), ElementsAre("", "series"));
    EXPECT_THAT(archive.GetMappings(A), ElementsAre("bar", "series:foo"));
    EXPECT_THAT(archive.GetMappings(Hash("?")), IsEmpty());
    EXPECT_THAT(archive.IterateHashes().Pull(9), ElementsAre(A, B, C));

    auto rows = archive.IterateMappings();
    EXPECT_THAT(rows.Pull(1), ElementsAre(Pair(A, ElementsAre("bar", "series:foo"))));
    EXPECT_THAT(rows.Pull(9), ElementsAre(Pair(C, ElementsAre("y"))));
    EXPECT_THAT(rows.Pull(9), IsEmpty());

    EXPECT_FALSE(archive.HasHashTypeSet());
    EXPECT_EQ(archive.GetHashType(), HASH_TYPE_SHA256);
    EXPECT_TRUE(archive.HasHashTypeSet());

    archive.DeleteNamespaces();
    EXPECT_THAT(archive.GetNamespaces(), ElementsAre(""));
    archive.RebuildNamespaces();
    EXPECT_THAT(archive.GetNamespaces(), ElementsAre("", "series"));
    archive.RebuildNamespaces({"series"});
    EXPECT_THAT(archive.GetNamespaces(), ElementsAre(""));
}

TEST(TagArchive, RefusesOtherFiles) {
    test::TemporaryFolder folder;
    TarvelTagArchive empty(folder / "tags.db");
    EXPECT_THROW(empty.GetHashType(), TarvelException);
    TarvelTagPairArchive pairs(folder / "pairs.db");
    EXPECT_THROW(TarvelTagArchive(folder / "pairs.db"), TarvelException);
    EXPECT_THROW(TarvelTagPairArchive(folder / "tags.db"), TarvelException);
}

TEST(TagPairArchive, KeepsPairsOfOneType) {
    test::TemporaryFolder folder;
    {
        TarvelTagPairArchive archive(folder / "pairs.db");
        EXPECT_THROW(archive.AddPairs({{"a", "b"}}), TarvelException);
        EXPECT_THAT(archive.IteratePairs().Pull(9), IsEmpty());
        archive.SetPairType(TAG_PAIR_TYPE_PARENTS);
        archive.AddPairs({{"a", "b"}, {"c", "b"}, {"a", "b"}, {"b", "a"}});
        archive.DeletePair("c", "b");
        archive.DeletePair("c", "new");
    }
    TarvelTagPairArchive archive(folder / "pairs.db");
    EXPECT_EQ(archive.GetPairType(), TAG_PAIR_TYPE_PARENTS);
    EXPECT_TRUE(archive.HasPair("a", "b"));
    EXPECT_FALSE(archive.HasPair("c", "b"));
    EXPECT_FALSE(archive.HasPair("a", "new"));
    auto rows = archive.IteratePairs();
    EXPECT_THAT(rows.Pull(1), ElementsAre(Pair("a", "b")));
    EXPECT_THAT(rows.Pull(9), ElementsAre(Pair("b", "a")));
}

}  // namespace
}  // namespace tarvel

#include <gtest/gtest.h>

#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/ContentUpdate.h"
#include "foundation/network/repository/Credentials.h"
#include "foundation/network/repository/DefinitionsUpdate.h"
#include "foundation/network/repository/Petition.h"

namespace tarvel::repository {
namespace {

Hash MakeHash(char c) {
    return Hash(std::string(32, c));
}

class RepositoryContent : public testing::Test {
protected:
    void SetUp() override {
        RegisterBaseObjects();
        RegisterNetworkObjects();
    }
};

TEST_F(RepositoryContent, ContentUpdateHoldsRowsOfAllKinds) {
    ContentUpdate update;
    ContentUpdate::FileRow file{.hash_id = 5, .size = 1000, .mime = IMAGE_PNG, .timestamp = 7, .width = 3, .height = 4};
    update.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_DELETE, ContentUpdate::MappingsRow{2, {5, 6, 7}}});
    update.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, file});
    update.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, ContentUpdate::HashId{9}});
    update.AddRow({CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, ContentUpdate::TagPairRow{1, 2}});
    EXPECT_EQ(update.DumpToString(),
              "[34, 1, [[3, [[0, [[5, 1000, 2, 7, 3, 4, null, null, null]]], [1, [9]]]], [0, [[1, [[2, [5, 6, 7]]]]]], "
              "[1, [[0, [[1, 2]]]]]]]");
    EXPECT_EQ(update.GetNumRows(), 6u);

    auto copy = CreateFromNetworkBytes<ContentUpdate>(update.DumpToNetworkBytes());
    EXPECT_EQ(copy->DumpToString(), update.DumpToString());
    EXPECT_EQ(copy->GetNewFiles(), std::vector{file});
    EXPECT_EQ(copy->GetDeletedMappings().at(0).second.size(), 3u);
    EXPECT_TRUE(copy->GetNewMappings().empty());

    EXPECT_THROW(update.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, ContentUpdate::HashId{9}}),
                 SerialisationException);
    EXPECT_THROW(update.AddRow({CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, ContentUpdate::HashId{9}}),
                 SerialisationException);
    EXPECT_THROW(CreateFromString("[34, 1, [[3, [[2, [1]]]]]]"), SerialisationException);
}

TEST_F(RepositoryContent, DefinitionsUpdateLeavesOutWhatIsEmpty) {
    DefinitionsUpdate update;
    update.AddRow({7, "creator:somebody"});
    EXPECT_EQ(update.DumpToString(), R"([36, 1, [[1, [[7, "creator:somebody"]]]]])");
    update.AddRow({3, MakeHash('a')});
    auto copy = update.Duplicate();
    EXPECT_EQ(copy->GetNumRows(), 2u);
    EXPECT_EQ(copy->GetHashIdsToHashes().at(3), MakeHash('a'));
    EXPECT_EQ(copy->GetTagIdsToTags().at(7), "creator:somebody");

    update.AddRow({4, Hash("short")});
    EXPECT_THROW(update.Duplicate(), SerialisationException);
}

TEST_F(RepositoryContent, PetitionIsDecidedInParts) {
    auto files = std::make_shared<Content>(CONTENT_TYPE_FILES, Content::Files{MakeHash('a'), MakeHash('b')});
    auto tag = std::make_shared<Content>(CONTENT_TYPE_MAPPING, Content::Mapping("tag", MakeHash('c')));
    auto parent = std::make_shared<Content>(CONTENT_TYPE_TAG_PARENTS, Content::TagPair("child", "parent"));
    auto petition =
        Petition(CONTENT_UPDATE_PETITION, Account::GenerateUnknownAccount(), "spam", {files, tag, parent}).Duplicate();
    ASSERT_EQ(petition->GetContents().size(), 3u);
    EXPECT_EQ(*petition->GetContents()[2], *parent);
    EXPECT_EQ(petition->GetActionTextAndColour().first, "DELETE");

    auto [approval, content_updates] = petition->GetApproval({files, tag});
    EXPECT_EQ(approval.GetHashes(), (std::set{MakeHash('a'), MakeHash('b'), MakeHash('c')}));
    EXPECT_EQ(approval.GetContentDataIterator(CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION).at(0).second, "")
        << "A long reason, repeated for each row, could make the answer too large.";
    EXPECT_EQ(content_updates,
              (std::vector<client::ContentUpdate>{
                  {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, client::Hashes{MakeHash('a'), MakeHash('b')}},
                  {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_DELETE, client::MappingRow{"tag", {MakeHash('c')}}}}));

    auto denial = petition->GetDenial({parent}).Duplicate();
    EXPECT_EQ(denial->GetContentDataIterator(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_DENY_PETITION).size(), 1u);
    EXPECT_TRUE(denial->GetClientsideContentUpdates().empty());
    EXPECT_FALSE(petition->GetDenial({}).HasContent());
}

TEST_F(RepositoryContent, PendsComeBeforePetitions) {
    auto a = std::make_shared<Content>(CONTENT_TYPE_TAG_SIBLINGS, Content::TagPair("a", "b"));
    ClientToServerUpdate update;
    update.AddContent(CONTENT_UPDATE_PETITION, a, "wrong");
    update.AddContent(CONTENT_UPDATE_PEND, a);
    auto copy = update.Duplicate();
    auto content_updates = copy->GetClientsideContentUpdates();
    ASSERT_EQ(content_updates.size(), 2u);
    EXPECT_EQ(content_updates[0].GetAction(), CONTENT_UPDATE_ADD);
    EXPECT_EQ(content_updates[1].GetAction(), CONTENT_UPDATE_DELETE);
    EXPECT_EQ(copy->GetContentDataIterator(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND).at(0).second, "");
}

TEST_F(RepositoryContent, ConnectionStringsAreReadBack) {
    Credentials credentials("example.com", 45871, MakeHash('\xab'));
    std::string hex = MakeHash('\xab').ToHex();
    EXPECT_EQ(credentials.GetConnectionString(), hex + "@example.com:45871");
    EXPECT_EQ(Credentials::GenerateCredentialsFromConnectionString(" " + credentials.GetConnectionString() + "\n"),
              credentials);
    EXPECT_EQ(*credentials.Duplicate(), credentials);
    EXPECT_EQ(Credentials::GenerateCredentialsFromConnectionString("@localhost:0"), Credentials("127.0.0.1", 0));
    EXPECT_EQ(Credentials::GenerateCredentialsFromConnectionString(std::nullopt), Credentials("hostname", 80));
    for (const char* text : {"xyz@host:1", "host", "host:", "host:65536", "host:-1", "host:1x", "", "ab@"}) {
        EXPECT_THROW(Credentials::ParseConnectionString(text), DataMissing) << text;
    }
}

}  // namespace
}  // namespace tarvel::repository

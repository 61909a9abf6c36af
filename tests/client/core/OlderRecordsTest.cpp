// Records of older versions, which are stored as YAML.

#include <gmock/gmock.h>

#include "client/core/stored/Booru.h"
#include "client/core/stored/Credentials.h"
#include "client/core/stored/DefaultImageboards.h"

namespace tarvel::client {
namespace {

TEST(OlderRecords, AreReadAsTheyWereStored) {
    Booru booru("site", "https://site/%tags%/%index%", "+", true, "thumb", std::nullopt, "Save this",
                {{"tag-type-artist", "creator"}, {"tag-type-general", ""}});
    Booru read = ParseYaml(DumpYaml(booru)).As<Booru>();
    EXPECT_EQ(read.GetName(), "site");
    EXPECT_EQ(read.GetData(), booru.GetData());
    EXPECT_THAT(read.GetNamespaces(), testing::ElementsAre("creator", ""));
    EXPECT_THAT(DumpYaml(booru), testing::StartsWith("!Booru "));

    Credentials credentials("localhost", 45871, Bytes("\x80\x01"));
    EXPECT_EQ(ParseYaml(DumpYaml(credentials)).As<Credentials>(), credentials);
    EXPECT_EQ(credentials.GetConnectionString(), "8001@127.0.0.1:45871");
    credentials.SetAccessKey(Bytes());
    EXPECT_EQ(credentials.GetConnectionString(), "127.0.0.1:45871");

    for (const auto& [site, boards] : GetDefaultImageboards()) {
        EXPECT_EQ(boards.size(), 55);
        auto read_boards = ParseYaml(DumpYaml(boards)).As<std::vector<Imageboard>>();
        for (size_t i = 0; i < boards.size(); ++i) EXPECT_EQ(read_boards[i].GetBoardInfo(), boards[i].GetBoardInfo());
    }
    EXPECT_EQ(GetFormFieldType("thread id"), FIELD_THREAD_ID);
}

}  // namespace
}  // namespace tarvel::client

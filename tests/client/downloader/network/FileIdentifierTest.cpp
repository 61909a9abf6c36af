#include <gmock/gmock.h>

#include "client/downloader/network/ParseRootFileLookup.h"
#include "tests/support/client/FileStore.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;
using LookupIdentifier = FileStore;

TEST_F(LookupIdentifier, ComesFromTheDatabaseOrTheFileStore) {
    auto identify = [this](FileIdentifierType type, const MediaResult& media) {
        return ParseRootFileLookup("", {.file_identifier_type = type})
            .ConvertMediaToFileIdentifier(media, *db_, *files_);
    };
    Import(Bytes(test::TestSite::GetFile(1)));
    const MediaResultPtr local = GetMedia(test::TestSite::GetFileHash(1));
    FileInfoManager info = local->GetFileInfoManager();
    info.hash = test::TestSite::GetFileHash(2);
    const MediaResult unknown(info, local->GetTagsManager(), local->GetLocationsManager(), local->GetRatingsManager(),
                              local->GetFileViewingStats());

    EXPECT_EQ(std::get<Bytes>(identify(FILE_IDENTIFIER_TYPE_SHA1, *local)).size(), 20u);
    EXPECT_EQ(std::get<std::string>(identify(FILE_IDENTIFIER_TYPE_FILE, *local)), ListStore().at(0));
    EXPECT_THAT([&] { identify(FILE_IDENTIFIER_TYPE_MD5, unknown); },
                ThrowsMessage<DataMissing>("I do not know that file's md5 hash, so I cannot look it up!"));
    EXPECT_THAT([&] { identify(FILE_IDENTIFIER_TYPE_FILE, unknown); },
                ThrowsMessage<FileMissingException>(HasSubstr("not in the database's local files")));
}

}  // namespace
}  // namespace tarvel::client

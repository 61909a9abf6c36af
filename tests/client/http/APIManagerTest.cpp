#include <gtest/gtest.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/http/RegisterHttpObjects.h"
#include "client/http/api/APIManager.h"
#include "client/http/api/APIPermissionsRequest.h"
#include "foundation/base/Exceptions.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

const TagFilter only_cats({{"", FILTER_BLACKLIST}, {":", FILTER_BLACKLIST}, {"cat", FILTER_WHITELIST}});

TEST(APIPermissions, DescribesItself) {
    EXPECT_EQ(APIPermissions("idle").ToHumanString(),
              "API Permissions (idle): does not have permission to do anything");
    EXPECT_EQ(APIPermissions("tagger", Bytes("key"), {CLIENT_API_PERMISSION_ADD_TAGS}, only_cats).ToHumanString(),
              "API Permissions (tagger): add tags to files");
    EXPECT_EQ(APIPermissions("finder", Bytes("key"), {CLIENT_API_PERMISSION_SEARCH_FILES}, only_cats).ToHumanString(),
              "API Permissions (finder): search for files: Can search: " + only_cats.ToPermittedString());
}

TEST(APIPermissions, RemembersTheLastSearchForAsLongAsItIsUsed) {
    test::TestClock clock;
    APIPermissions permissions("finder", Bytes("key"), {CLIENT_API_PERMISSION_SEARCH_FILES}, only_cats);
    permissions.SetLastSearchResults({7, 3});
    for (int i = 0; i < 3; ++i) {
        clock.Advance(APIPermissions::SEARCH_RESULTS_CACHE_TIMEOUT - 1);
        permissions.MaintainMemory();
        permissions.CheckPermissionToSeeFiles({3, 7});
    }
    clock.Advance(APIPermissions::SEARCH_RESULTS_CACHE_TIMEOUT + 1);
    permissions.MaintainMemory();
    EXPECT_THROW(permissions.CheckPermissionToSeeFiles({3}), BadRequestException);
}

TEST(APIManager, SessionsEndADayAfterTheirLastUse) {
    test::TestClock clock;
    APIManager manager;
    Bytes session_key = manager.GenerateSessionKey(Bytes("key"));
    for (int i = 0; i < 3; ++i) {
        clock.Advance(APIManager::SESSION_EXPIRY - 1);
        EXPECT_EQ(manager.GetAccessKey(session_key), Bytes("key"));
    }
    const Bytes unused_key = manager.GenerateSessionKey(Bytes("key"));
    clock.Advance(APIManager::SESSION_EXPIRY + 1);
    EXPECT_THROW(manager.GetAccessKey(session_key), SessionException);
    EXPECT_THROW(manager.GetAccessKey(session_key), DataMissing);
    manager.MaintainMemory();
    EXPECT_THROW(manager.GetAccessKey(unused_key), DataMissing);
}

TEST(APIManager, IsStoredWithAllItsKeys) {
    RegisterCoreObjects();
    RegisterHttpObjects();
    APIManager manager;
    EXPECT_FALSE(manager.IsDirty());
    manager.AddAccess(std::make_shared<APIPermissions>("old", Bytes("key")));
    manager.OverwriteAccess(std::make_shared<APIPermissions>(
        "new", Bytes("key"), APIPermissions::BasicPermissions{CLIENT_API_PERMISSION_ADD_TAGS}, only_cats));
    manager.AddAccess(std::make_shared<APIPermissions>("other", Bytes("other key")));
    manager.DeleteAccess({Bytes("other key"), Bytes("no key")});
    EXPECT_TRUE(manager.IsDirty());

    auto copy = manager.Duplicate();
    ASSERT_EQ(copy->GetAllPermissions().size(), 1u);
    auto permissions = copy->GetPermissions(Bytes("key"));
    EXPECT_EQ(permissions->GetName(), "new");
    EXPECT_TRUE(permissions->HasPermission(CLIENT_API_PERMISSION_ADD_TAGS));
    EXPECT_EQ(permissions->GetSearchTagFilter(), only_cats);
    EXPECT_EQ(copy->DumpToString(), manager.DumpToString());
}

}  // namespace
}  // namespace tarvel::client

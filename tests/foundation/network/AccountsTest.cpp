#include <gmock/gmock.h>

#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/Account.h"
#include "tests/support/TestClock.h"

namespace tarvel::repository {
namespace {

constexpr int64_t NOW = 1'600'000'000;

class Accounts : public testing::Test {
protected:
    Accounts() {
        RegisterBaseObjects();
        RegisterNetworkObjects();
    }

    static AccountTypePtr MakeType(AccountType::Permissions permissions, std::set<BandwidthRule> rules = {}) {
        return AccountType::GenerateAccountTypeFromParameters(Bytes("\x01\xff"), "some users", std::move(permissions),
                                                              std::make_shared<BandwidthRules>(std::move(rules)));
    }

    test::TestClock clock{NOW};
};

TEST_F(Accounts, HigherActionsIncludeLowerOnes) {
    auto type = MakeType({{CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE}});
    EXPECT_TRUE(type->HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_PETITION));
    EXPECT_TRUE(type->HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE));
    EXPECT_FALSE(type->HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_OVERRULE));
    EXPECT_FALSE(type->HasPermission(CONTENT_TYPE_FILES, static_cast<PermissionAction>(-1)));
    EXPECT_FALSE(type->HasPermission(CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_PETITION));
    auto newer = MakeType({{CONTENT_TYPE_FILES, static_cast<PermissionAction>(3)}});
    EXPECT_FALSE(newer->HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_PETITION));
    EXPECT_THAT(type->GetPermissionStrings(), testing::ElementsAre("can upload new files and petition existing ones"));
}

TEST_F(Accounts, WhatKeepsAnAccountFromWorking) {
    const BandwidthRule no_requests = {BANDWIDTH_TYPE_REQUESTS, std::nullopt, 0};
    const BannedInfo ban = {"spam", NOW - 3600, NOW + 86400};
    auto user = MakeType({});
    auto limited = MakeType({}, {no_requests});
    auto admin = MakeType({{CONTENT_TYPE_SERVICES, PERMISSION_ACTION_OVERRULE}}, {no_requests});
    struct {
        AccountTypePtr type;
        int64_t created;
        std::optional<int64_t> expires;
        std::optional<BannedInfo> banned_info;
        const char* status;
    } cases[] = {
        {user, 1, std::nullopt, std::nullopt, "account is functional"},
        {user, 1, NOW + 1, std::nullopt, "account is functional"},
        {user, 0, std::nullopt, std::nullopt, "account is unsynced"},
        {admin, 0, std::nullopt, std::nullopt, "account is unsynced"},
        {admin, 1, 5, ban, "account is functional"},
        {limited, 1, 5, ban, "This account is banned: banned 1 hour ago, expires in 1 day because: spam"},
        {limited, 1, NOW - 60, std::nullopt, "This account is expired: expired 1 minute ago"},
        {limited, 1, std::nullopt, BannedInfo{"over", 1, NOW - 1}, "account has exceeded bandwidth"},
    };
    for (const auto& [type, created, expires, banned_info, status] : cases) {
        Account account(Bytes("key"), type, created, expires, banned_info);
        EXPECT_EQ(account.GetStatusString(), status);
        EXPECT_EQ(account.IsFunctional(), account.GetStatusString() == "account is functional");
    }
    EXPECT_THROW(Account(Bytes(), limited, 1, std::nullopt).CheckFunctional(), BandwidthException);
    EXPECT_THROW(Account::GenerateUnknownAccount()->CheckFunctional(), InsufficientCredentialsException);
    EXPECT_THROW(Account::GenerateUnknownAccount()->CheckPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_PETITION),
                 InsufficientCredentialsException);
}

TEST_F(Accounts, EachChangeMarksItDirty) {
    Account account(Bytes("key"), MakeType({}), 1, std::nullopt);
    EXPECT_FALSE(account.IsDirty());
    auto marks = [&](auto change) {
        change();
        bool dirty = account.IsDirty();
        account.SetClean();
        return dirty && !account.IsDirty();
    };
    EXPECT_TRUE(marks([&] { account.ReportDataUsed(5); }));
    EXPECT_TRUE(marks([&] { account.ReportRequestUsed(); }));
    EXPECT_TRUE(marks([&] { account.SetExpires(NOW + 7200); }));
    EXPECT_TRUE(marks([&] { account.Ban("spam", NOW - 3600, NOW + 10); }));
    EXPECT_EQ(account.GetExpiresString(), "banned 1 hour ago, expires in 10 seconds because: spam");
    clock.Advance(11);
    EXPECT_EQ(account.GetExpiresString(), "expires in 1 hour 59 minutes");
    EXPECT_FALSE(std::get<4>(account.ToTuple())) << "a ban that ran out is forgotten";
    EXPECT_FALSE(account.IsDirty());
    EXPECT_TRUE(marks([&] { account.Unban(); }));
}

TEST_F(Accounts, SentForm) {
    auto type =
        MakeType({{CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE}, {CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_PETITION}},
                 {{BANDWIDTH_TYPE_DATA, std::nullopt, 50}});
    std::string type_text = R"(["01ff", "some users", "[21, 1, [[[\"permissions\", [[0, 0], [3, 1]]]], )"
                            R"([[\"bandwidth_rules\", [38, 1, [[0, null, 50]]]]], [], []]]"])";
    EXPECT_EQ(DumpJson(ToJson(type)), type_text);

    Account account(Bytes("\x02"), type, 100, std::nullopt, BannedInfo{"spam", 5, std::nullopt});
    std::string account_text = R"(["02", )" + type_text +
                               R"(, 100, null, "[21, 1, [[[\"banned_info\", [\"spam\", 5, null]]], )"
                               R"([[\"bandwidth_tracker\", [39, 1, [[], [], [], [], [], [], [], [], [], []]]]], )"
                               R"([], []]]"])";
    JsonValue sent = Account::GenerateSerialisableTupleFromAccount(account);
    EXPECT_EQ(DumpJson(sent), account_text);
    EXPECT_EQ(DumpJson(ToJson(FromJson<AccountPtr>(sent))), account_text);

    auto unbanned =
        Account::GenerateAccountFromTuple(Account::GenerateTupleFromAccount(Account(Bytes("\x02"), type, 100, NOW)));
    EXPECT_FALSE(std::get<4>(unbanned->ToTuple()));
    EXPECT_EQ(std::get<3>(unbanned->ToTuple()), NOW);

    EXPECT_THROW(FromJson<AccountTypePtr>(ParseJson(R"(["xyz", "", ""])")), InsufficientCredentialsException);
}

TEST_F(Accounts, AdministratorsMayDoAllThatTheServiceOffers) {
    for (ServiceType service_type : {TAG_REPOSITORY, FILE_REPOSITORY, SERVER_ADMIN}) {
        auto admin = AccountType::GenerateAdminAccountType(service_type);
        EXPECT_EQ(admin->GetTitle(), "administrator");
        for (const auto& [content_type, actions] : GetPossiblePermissions(service_type)) {
            EXPECT_EQ(actions.front(), std::nullopt);
            EXPECT_TRUE(admin->HasPermission(content_type, *actions.back())) << service_type << " " << content_type;
        }
    }
    EXPECT_THROW(AccountType::GenerateAdminAccountType(LOCAL_TAG), TarvelException);

    using Actions = std::vector<std::optional<PermissionAction>>;
    const Actions by_petition = {std::nullopt, PERMISSION_ACTION_PETITION, PERMISSION_ACTION_OVERRULE};
    EXPECT_THAT(GetPossiblePermissions(TAG_REPOSITORY),
                testing::ElementsAre(
                    testing::Pair(CONTENT_TYPE_ACCOUNTS,
                                  Actions{std::nullopt, PERMISSION_ACTION_CREATE, PERMISSION_ACTION_OVERRULE}),
                    testing::Pair(CONTENT_TYPE_ACCOUNT_TYPES, Actions{std::nullopt, PERMISSION_ACTION_OVERRULE}),
                    testing::Pair(CONTENT_TYPE_MAPPINGS, Actions{std::nullopt, PERMISSION_ACTION_PETITION,
                                                                 PERMISSION_ACTION_CREATE, PERMISSION_ACTION_OVERRULE}),
                    testing::Pair(CONTENT_TYPE_TAG_PARENTS, by_petition),
                    testing::Pair(CONTENT_TYPE_TAG_SIBLINGS, by_petition)));
}

}  // namespace
}  // namespace tarvel::repository

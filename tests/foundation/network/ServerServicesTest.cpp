#include <future>

#include <gmock/gmock.h>

#include "foundation/base/Globals.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/ServerServiceRepository.h"
#include "foundation/network/repository/UpdateBuilder.h"
#include "tests/support/TestClock.h"
#include "tests/support/WaitFor.h"

namespace tarvel::server {
namespace {

constexpr int64_t NOW = 1'600'000'000;
const ServiceKey KEY{"\x0a"};

using Period = std::pair<int64_t, int64_t>;

class ServerServices : public testing::Test {
protected:
    ServerServices() {
        RegisterBaseObjects();
        RegisterNetworkObjects();
    }

    static std::shared_ptr<ServerServiceRepositoryFile> MakeRepository() {
        return std::static_pointer_cast<ServerServiceRepositoryFile>(
            ServerService::GenerateService(KEY, FILE_REPOSITORY, "files", 45871));
    }

    // Freezes what is due. A period fails when it begins at the given time.
    std::vector<Period> Sync(ServerServiceRepository& repository, int64_t failing_begin = 0) {
        std::vector<Period> periods;
        repository.Sync([&](const ServiceKey& service_key, int64_t begin, int64_t end) -> std::vector<Hash> {
            EXPECT_EQ(service_key, KEY);
            EXPECT_TRUE(TG::server_busy);
            if (begin == failing_begin) throw DBException("disk full");
            periods.emplace_back(begin, end);
            return {Bytes(std::to_string(begin))};
        });
        return periods;
    }

    test::TestClock clock{NOW};
};

TEST_F(ServerServices, ARepositoryFreezesEachPeriodOnce) {
    auto repository = MakeRepository();
    clock.Set(NOW + 100010);
    EXPECT_THAT(Sync(*repository), testing::IsEmpty());
    EXPECT_FALSE(repository->IsDirty());

    clock.Set(NOW + 100011);
    EXPECT_THAT(Sync(*repository), testing::ElementsAre(Period(NOW + 1, NOW + 100001)));
    EXPECT_THAT(Sync(*repository), testing::IsEmpty());
    EXPECT_TRUE(repository->IsDirty());
    EXPECT_TRUE(repository->HasUpdateHash(Bytes(std::to_string(NOW + 1))));
    EXPECT_FALSE(TG::server_busy);
    repository->SetClean();

    // Three periods later the second of them fails at first.
    clock.Set(NOW + 401000);
    EXPECT_THROW(Sync(*repository, NOW + 200003), DBException);
    EXPECT_FALSE(TG::server_busy);
    EXPECT_TRUE(repository->IsDirty());
    EXPECT_EQ(repository->GetMetadata()->GetNextUpdateIndex(), 3);
    EXPECT_THAT(Sync(*repository),
                testing::ElementsAre(Period(NOW + 200003, NOW + 300003), Period(NOW + 300004, NOW + 400004)));
}

TEST_F(ServerServices, AClockThatWasWrongOncePutsNoUpdateOff) {
    auto repository = MakeRepository();
    clock.Set(NOW + 365 * 86400);
    EXPECT_EQ(Sync(*repository).size(), 315u);
    clock.Set(NOW + 100);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(Sync(*repository).size(), 1u);
        EXPECT_THAT(Sync(*repository), testing::IsEmpty());
        EXPECT_FALSE(repository->GetMetadataSlice(0)->UpdateDue(true)) << "for clients";
        clock.Advance(100012);
    }
}

TEST_F(ServerServices, AnUploadKeepsItsPeriodOpen) {
    auto repository = MakeRepository();
    clock.Set(NOW + 100011);
    std::future<std::vector<Period>> frozen;
    std::atomic<bool> uploaded = false;
    {
        ServerServiceRepository::UploadStamp stamp(*repository);
        EXPECT_EQ(stamp.GetTimestamp(), NOW + 2);
        ServerServiceRepository::UploadStamp beside_it(*repository);
        frozen = std::async(std::launch::async, [&] {
            auto periods = Sync(*repository);
            EXPECT_TRUE(uploaded);
            return periods;
        });
        EXPECT_TRUE(test::WaitFor([] { return static_cast<bool>(TG::server_busy); }));
        uploaded = true;
    }
    EXPECT_EQ(frozen.get().size(), 1u);
    EXPECT_EQ(ServerServiceRepository::UploadStamp(*repository).GetTimestamp(), NOW + 100003);
}

TEST_F(ServerServices, EditedSettingsKeepTrafficAndUpdates) {
    auto live = MakeRepository();
    auto edited = std::static_pointer_cast<ServerServiceRepositoryFile>(live->Duplicate());
    live->ReportDataUsed(5000);
    clock.Set(NOW + 100011);
    Sync(*live);

    edited->SetName("pictures");
    edited->SetPort(45999);
    auto dictionary = std::get<4>(edited->ToTuple());
    dictionary->Set("max_storage", 4000);
    dictionary->Set("upnp_port", 80);
    auto rules = std::make_shared<BandwidthRules>();
    rules->AddRule(BANDWIDTH_TYPE_DATA, std::nullopt, 5000);
    dictionary->Set("bandwidth_rules", rules);
    auto posted = ServerService::GenerateService(KEY, FILE_REPOSITORY, "pictures", 45999, dictionary);

    auto replacement = std::static_pointer_cast<ServerServiceRepositoryFile>(live->WithSettingsOf(*posted));
    EXPECT_EQ(replacement->GetName(), "pictures");
    EXPECT_EQ(replacement->GetPort(), 45999);
    EXPECT_EQ(replacement->GetUPnPPort(), 80);
    EXPECT_EQ(replacement->GetMaxStorage(), 4000);
    EXPECT_FALSE(replacement->BandwidthOK()) << "the new rules see the old traffic";
    EXPECT_EQ(replacement->GetMetadata()->GetNextUpdateIndex(), 2);

    // What a request that still holds the old object uses is saved with the new one.
    replacement->SetClean();
    live->ReportRequestUsed();
    EXPECT_TRUE(replacement->IsDirty());

    // It also uploads into the same period.
    clock.Set(NOW + 300000);
    Sync(*replacement);
    EXPECT_EQ(ServerServiceRepository::UploadStamp(*live).GetTimestamp(),
              ServerServiceRepository::UploadStamp(*replacement).GetTimestamp());
}

TEST_F(ServerServices, StoredAndSentForms) {
    const std::string tracker = R"([39, 1, [[], [], [], [], [], [], [], [], [], []]])";
    const std::string metadata = R"([37, 1, [[[0, [], 0, 1600000000]], 1600100000]])";
    struct {
        ServiceType service_type;
        std::string dictionary;
    } cases[] = {
        {SERVER_ADMIN, R"([21, 1, [[["upnp_port", null]], [["bandwidth_tracker", )" + tracker +
                           R"(], ["bandwidth_rules", [38, 1, []]], ["server_bandwidth_tracker", )" + tracker +
                           R"(], ["server_bandwidth_rules", [38, 1, []]]], [], []]])"},
        {TAG_REPOSITORY, R"([21, 1, [[["upnp_port", null]], [["bandwidth_tracker", )" + tracker +
                             R"(], ["bandwidth_rules", [38, 1, []]], ["metadata", )" + metadata + R"(]], [], []]])"},
        {FILE_REPOSITORY,
         R"([21, 1, [[["upnp_port", null], ["log_uploader_ips", false], ["max_storage", null]], [["bandwidth_tracker", )" +
             tracker + R"(], ["bandwidth_rules", [38, 1, []]], ["metadata", )" + metadata + R"(]], [], []]])"},
    };
    for (const auto& [service_type, dictionary] : cases) {
        auto service = ServerService::GenerateService(KEY, service_type, "it", 5);
        EXPECT_EQ(std::get<4>(service->ToTuple())->DumpToString(), dictionary);
        JsonValue sent = ToJson(service);
        EXPECT_EQ(sent, ToJsonList("0a", service_type, "it", 5, dictionary));
        EXPECT_EQ(ToJson(FromJson<ServerServicePtr>(sent)), sent);
        sent.get_array()[3] = 70000;
        EXPECT_THROW(FromJson<ServerServicePtr>(sent), SerialisationException) << "no such port";
    }
    EXPECT_THROW(ServerService::GenerateService(KEY, LOCAL_TAG, "it", 5), TarvelException);
    EXPECT_THROW(FromJson<ServerServicePtr>(ParseJson(R"(["x", 0, "it", 5, ""])")), InsufficientCredentialsException);
}

// An update that remembers its rows.
struct FakeUpdate {
    using Row = int;
    void AddRow(int row) { rows.push_back(row); }
    size_t GetNumRows() const { return rows.size(); }
    std::vector<int> rows;
};

TEST(UpdateBuilder, TheRowThatCrossesTheLimitStays) {
    UpdateBuilder<FakeUpdate> builder(10);
    for (int row = 1; row <= 3; ++row) builder.AddRow(row, 4);
    auto updates = builder.GetUpdates();
    ASSERT_EQ(updates.size(), 1u);
    EXPECT_THAT(updates[0]->rows, testing::ElementsAre(1, 2, 3));
    for (int row = 4; row <= 13; ++row) builder.AddRow(row);
    EXPECT_THAT(builder.GetUpdates(), testing::IsEmpty()) << "10 is not above 10";
    builder.Finish();
    builder.Finish();
    EXPECT_EQ(builder.GetUpdates().size(), 1u);
}

}  // namespace
}  // namespace tarvel::server

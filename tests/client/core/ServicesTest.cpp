// Service objects: their settings, when they work, and what becomes of requests.

#include <functional>
#include <optional>

#include <gmock/gmock.h>

#include "client/core/Topics.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/services/ServiceIPFS.h"
#include "client/core/services/ServiceLocalRating.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServiceNetwork.h"
#include "client/core/services/ServiceRepository.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/RepositoryProtocol.h"
#include "foundation/runtime/threads/Publisher.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

using repository::Account;
using repository::AccountType;
using repository::Credentials;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

template <class T>
std::shared_ptr<T> Make(ServiceType type, const SerialisableDictionary& dictionary = {}) {
    RegisterBaseObjects();
    RegisterNetworkObjects();
    auto service = std::dynamic_pointer_cast<T>(GenerateService(ServiceKey("some key"), type, "some name", dictionary));
    EXPECT_TRUE(service);
    return service;
}

ServicePtr StoreAndLoad(const Service& service) {
    auto [key, type, name, dictionary] = service.ToTuple();
    return GenerateService(key, type, name, *CreateFromString<SerialisableDictionary>(dictionary->DumpToString()));
}

TEST(Services, SettingsOfEveryTypeAreStoredWhole) {
    RegisterBaseObjects();
    RegisterNetworkObjects();
    for (const auto& [type, text] : service_string_lookup.entries) {
        auto service = GenerateService(ServiceKey("a key"), type, "a name");
        auto [key, loaded_type, name, dictionary] = StoreAndLoad(*service)->ToTuple();
        EXPECT_EQ(loaded_type, type);
        EXPECT_EQ(dictionary->DumpToString(), service->GetSerialisableDictionary()->DumpToString()) << text;
        if (type == RATING_NUMERICAL_REPOSITORY || type == RATING_LIKE_REPOSITORY) continue;  // nobody offers them
        EXPECT_EQ(dictionary->size(), GenerateDefaultServiceDictionary(type).size()) << text;
    }
}

TEST(Services, OlderSettingsGainTheNewerOnes) {
    SerialisableDictionary older;
    older.Set("port", 45869);
    auto booru = Make<ServiceLocalBooru>(LOCAL_BOORU, older);
    EXPECT_EQ(booru->GetPort(), 45869);
    EXPECT_FALSE(booru->SupportsCORS());
    EXPECT_TRUE(booru->AllowsNonLocalConnections());
    EXPECT_FALSE(Make<ServiceClientAPI>(CLIENT_API_SERVICE)->AllowsNonLocalConnections());

    older.Set("port", "not a number");
    EXPECT_THROW(GenerateService(ServiceKey("a"), LOCAL_BOORU, "a", older), SerialisationException);
}

TEST(Services, TakingTheSettingsToSaveThemMarksClean) {
    auto service = Make<ServiceRestricted>(SERVER_ADMIN);
    EXPECT_FALSE(service->IsDirty());
    service->SetCredentials(Credentials("example.com", 1));
    EXPECT_TRUE(service->IsDirty());

    auto saved = service->GetSerialisableDictionary();
    EXPECT_FALSE(service->IsDirty());
    service->SetCredentials(Credentials("example.org", 2));
    EXPECT_EQ(saved->Get<Credentials>("credentials")->GetHost(), "example.com");
    EXPECT_TRUE(service->IsDirty());

    service->SetClean();
    service->GetAccount()->ReportRequestUsed();
    EXPECT_TRUE(service->IsDirty());
    service->GetSerialisableDictionary();
    EXPECT_FALSE(service->IsDirty());
}

TEST(Services, DuplicateSharesTheTraffic) {
    auto rules = std::make_shared<BandwidthRules>();
    rules->AddRule(BANDWIDTH_TYPE_REQUESTS, std::nullopt, 1);
    SerialisableDictionary dictionary;
    dictionary.Set("bandwidth_rules", rules);
    auto service = Make<ServiceLocalBooru>(LOCAL_BOORU, dictionary);
    auto copy = service->Duplicate();
    EXPECT_TRUE(copy->IsFunctional());
    service->ReportRequestUsed();
    EXPECT_EQ(copy->GetStatusString(), "bandwidth exceeded");
    EXPECT_FALSE(service->IsDirty());
}

TEST(Services, LinksToShares) {
    struct Case {
        std::optional<int> upnp_port;
        std::optional<std::string> scheme;
        std::optional<std::string> port;
        std::string url;
    };
    for (const Case& c : {
             Case{std::nullopt, std::nullopt, std::nullopt, "http://me.example:45869/gallery?share_key=6162"},
             Case{45900, "https", std::nullopt, "https://me.example:45900/gallery?share_key=6162"},
             Case{45900, std::nullopt, "80", "http://me.example:80/gallery?share_key=6162"},
             Case{45900, std::nullopt, "", "http://me.example/gallery?share_key=6162"},
         }) {
        SerialisableDictionary dictionary;
        dictionary.Set("port", 45869);
        dictionary.Set("upnp_port", c.upnp_port);
        dictionary.Set("external_scheme_override", c.scheme);
        dictionary.Set("external_host_override", "me.example");
        dictionary.Set("external_port_override", c.port);
        EXPECT_EQ(Make<ServiceLocalBooru>(LOCAL_BOORU, dictionary)->GetExternalShareURL(Bytes("ab")), c.url);
    }
}

// Answers as a test tells it to, and remembers what it was asked.
class StandInNetwork : public ServiceNetwork {
public:
    ServiceResponse Request(const ServiceRequest& request) override {
        requests.push_back(request);
        return answer(request);
    }
    bool CanDoWork(const ServiceKey&, int64_t) override { return bandwidth_ok; }
    void DropSession(const ServiceKey&) override { ++sessions_dropped; }
    std::string GetBandwidthCurrentMonthSummary(const ServiceKey&) override { return "used nothing"; }
    std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples(const ServiceKey&) override { return {}; }

    template <class Exception>
    void FailWith(const char* text = "failed") {
        answer = [text](const ServiceRequest&) -> ServiceResponse { throw Exception(text); };
    }
    void AnswerWithAccount(std::optional<int64_t> expires = {}) {
        SerialisableDictionary arguments;
        arguments.Set("account",
                      std::make_shared<Account>(Bytes(std::string(32, 'a')),
                                                AccountType::GenerateAdminAccountType(TAG_REPOSITORY), 1, expires));
        answer = [body = repository::DumpTarvelArgsToNetworkBytes(arguments)](const ServiceRequest&) {
            return ServiceResponse{"application/json", body};
        };
    }

    std::function<ServiceResponse(const ServiceRequest&)> answer;
    std::vector<ServiceRequest> requests;
    bool bandwidth_ok = true;
    int sessions_dropped = 0;
};

class RemoteServices : public testing::Test {
protected:
    RemoteServices() {
        surroundings->network = &network;
        service->SetCredentials(Credentials("example.com", 45871, Bytes(std::string(32, 'k'))));
        service->SetSurroundings(surroundings);
        publisher.sub(topic::important_dirt_to_clean, std::weak_ptr(surroundings), [this] { ++times_saved; });
        publisher.sub(topic::notify_new_permissions, std::weak_ptr(surroundings), [this] { ++new_permissions; });
    }

    test::TestClock clock;
    Publisher publisher;
    StandInNetwork network;
    int times_saved = 0;
    int new_permissions = 0;
    std::shared_ptr<ServiceSurroundings> surroundings = std::make_shared<ServiceSurroundings>(publisher);
    std::shared_ptr<ServiceRepository> service = Make<ServiceRepository>(TAG_REPOSITORY);
};

TEST_F(RemoteServices, SendWhatTheServerExpects) {
    network.answer = [](const ServiceRequest&) { return ServiceResponse{"image/png", Bytes("picture")}; };
    SerialisableDictionary arguments;
    arguments.Set("hash", Bytes("ab"));
    EXPECT_EQ(service->Request(GET, "thumbnail", arguments).GetBytes(), Bytes("picture"));
    EXPECT_EQ(network.requests[0].url, "https://example.com:45871/thumbnail?hash=6162");
    EXPECT_FALSE(network.requests[0].urgent);

    service->Request(POST, "file", {}, {.upload_path = "a file"});
    EXPECT_EQ(network.requests[1].body_path, "a file");
    EXPECT_THAT(network.requests[1].headers, ElementsAre(Pair("Content-Type", "application/octet-stream")));

    service->Request(GET, "access_key_verification");
    EXPECT_TRUE(network.requests[2].urgent);
    EXPECT_TRUE(network.requests[2].login);
    EXPECT_EQ(network.requests[2].url, "https://example.com:45871/access_key_verification");
    EXPECT_THAT(network.requests[2].headers, ElementsAre(Pair("Tarvel-Key", Bytes(std::string(32, 'k')).ToHex())));

    EXPECT_THROW(service->Request(GET, "account").GetArguments(), ServerException);
}

TEST_F(RemoteServices, WaitAfterErrors) {
    auto get_status = [this] { return service->GetStatusString(); };
    EXPECT_EQ(get_status(), "service is functional");

    for (const char* command : {"ip", "petition", "file", "thumbnail"}) {
        network.FailWith<NotFoundException>();
        EXPECT_THROW(service->Request(GET, command), NotFoundException);
        EXPECT_EQ(get_status(), "service is functional");
    }

    network.FailWith<ServerBusyException>();
    EXPECT_THROW(service->Request(GET, "update"), ServerBusyException);
    EXPECT_EQ(get_status(), "server was busy - next request in 5 minutes");
    network.FailWith<NotFoundException>();
    EXPECT_THROW(service->Request(GET, "update"), NotFoundException);
    EXPECT_THAT(get_status(), HasSubstr("got an unexpected 404 - next request in 1 day"));
    network.FailWith<ServerBusyException>();
    EXPECT_THROW(service->Request(GET, "update"), ServerBusyException);
    EXPECT_THAT(get_status(), HasSubstr("got an unexpected 404"));
    clock.Advance(100'001);
    EXPECT_EQ(get_status(), "service is functional");

    network.FailWith<ConnectionException>("no route");
    EXPECT_THROW(service->Request(GET, "update"), ConnectionException);
    EXPECT_EQ(get_status(), "no route - next request in 5 minutes");
    clock.Advance(301);
    network.FailWith<ServerException>("disk full");
    EXPECT_THROW(service->Request(GET, "update"), ServerException);
    EXPECT_EQ(get_status(), "disk full - next request in 5 minutes");
    clock.Advance(301);
    const std::exception_ptr passing[] = {std::make_exception_ptr(ServerBusyException("server was busy")),
                                          std::make_exception_ptr(DirectoryMissingException("no drive"))};
    for (const auto& error : passing) {
        try {
            std::rethrow_exception(error);
        } catch (const std::exception&) {
            service->DelayAfterError();
        }
        EXPECT_THAT(get_status(), HasSubstr(" - next request in 5 minutes"));
        clock.Advance(301);
    }
    network.FailWith<CertificateChangedException>("another certificate");
    EXPECT_THROW(service->Request(GET, "update"), ConnectionException);
    EXPECT_THAT(get_status(), HasSubstr("another certificate - next request in 1 day"));
    clock.Advance(100'001);

    // Users correct at once what is refused.
    for (const char* command : {"file", "services", "account_types"}) {
        network.FailWith<BadRequestException>();
        EXPECT_THROW(service->Request(POST, command), BadRequestException);
        EXPECT_EQ(get_status(), "service is functional") << command;
        network.FailWith<NotFoundException>();
        EXPECT_THROW(service->Request(POST, command), NotFoundException);
        EXPECT_EQ(get_status(), "service is functional") << command;
    }

    network.FailWith<ShutdownException>();
    EXPECT_THROW(service->Request(GET, "update"), ShutdownException);
    EXPECT_EQ(get_status(), "service is functional");

    network.bandwidth_ok = false;
    EXPECT_EQ(get_status(), "bandwidth exceeded");
}

TEST_F(RemoteServices, RequestsThatMeetAPauseDelayNoOthers) {
    auto cancel_one = [this] {
        network.FailWith<CancelledException>("cancelled");
        EXPECT_THROW(service->Request(GET, "metadata"), CancelledException);
    };
    {
        // A dialog opens while the account is on its way.
        std::optional<DaemonHold> hold;
        network.answer = [&hold](const ServiceRequest&) -> ServiceResponse {
            hold.emplace(DaemonHold::REPOSITORY_SYNC);
            throw CancelledException("All repositories are paused!");
        };
        service->SyncAccount();
        EXPECT_TRUE(hold);
    }
    EXPECT_EQ(service->GetStatusString(), "service is functional");
    EXPECT_EQ(service->GetNextAccountSyncStatus(), "next account sync imminently");

    service->DelayFutureRequests("server was busy", 300);
    cancel_one();
    EXPECT_EQ(service->GetStatusString(), "server was busy - next request in 5 minutes");
    clock.Advance(301);
    cancel_one();
    EXPECT_THAT(service->GetStatusString(), HasSubstr("cancelled - next request in 1 day"));
}

TEST_F(RemoteServices, RefusedAccountsAreFetchedAgain) {
    network.AnswerWithAccount();
    service->SyncAccount();
    EXPECT_EQ(new_permissions, 0);
    publisher.Process();
    EXPECT_EQ(new_permissions, 1);
    EXPECT_EQ(times_saved, 1);
    EXPECT_TRUE(service->IsFunctional());
    EXPECT_TRUE(service->HasPermission(CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_OVERRULE));
    EXPECT_THAT(service->GetNextAccountSyncStatus(), HasSubstr("next account sync in 5 days"));
    service->SyncAccount();
    EXPECT_EQ(network.requests.size(), 1);

    network.FailWith<InsufficientCredentialsException>();
    EXPECT_THROW(service->Request(GET, "update"), InsufficientCredentialsException);
    EXPECT_EQ(service->GetAccount()->GetAccountKey(), Bytes(std::string(32, 'a')));
    EXPECT_FALSE(service->IsFunctional());
    EXPECT_EQ(network.sessions_dropped, 1);
    publisher.Process();
    EXPECT_EQ(times_saved, 2);

    clock.Advance(1);
    network.AnswerWithAccount();
    service->SyncAccount();
    EXPECT_TRUE(service->IsFunctional());

    network.FailWith<NetworkVersionException>();
    EXPECT_THROW(service->Request(GET, "update"), NetworkVersionException);
    EXPECT_THAT(service->GetNextAccountSyncStatus(), HasSubstr("in 11 days"));
}

TEST_F(RemoteServices, AWrongAccountKeyCostsAnAdministratorNoRights) {
    network.AnswerWithAccount();
    service->SyncAccount();
    network.FailWith<InsufficientCredentialsException>("could not find that account key");
    EXPECT_THROW(service->Request(GET, "account_info"), InsufficientCredentialsException);
    EXPECT_TRUE(service->IsFunctional());
}

TEST_F(RemoteServices, AClockThatWasAheadOncePutsNothingOff) {
    constexpr int64_t YEAR = 365 * 86400;
    clock.Advance(YEAR);
    network.AnswerWithAccount();
    service->SyncAccount();
    network.FailWith<ConnectionException>();
    EXPECT_THROW(service->Request(GET, "update"), ConnectionException);
    clock.Advance(-YEAR);
    EXPECT_EQ(service->GetStatusString(), "service is functional");
    EXPECT_EQ(service->GetNextAccountSyncStatus(), "next account sync imminently");
    service->SyncAccount();
    EXPECT_EQ(network.requests.size(), 3);
    EXPECT_THAT(service->GetStatusString(), HasSubstr("next request in 5 minutes"));
}

TEST_F(RemoteServices, MembersAreToldThatTheirAccountHasExpired) {
    const test::ShownErrors shown;
    const int64_t expires = GetNow() + 3600;
    network.AnswerWithAccount(expires);
    service->SyncAccount();
    clock.Advance(3601);
    network.AnswerWithAccount(expires + 3600);  // prolonged
    service->SyncAccount();
    EXPECT_THAT(shown.Get(), IsEmpty());
    clock.Advance(3601);
    for (int hour = 0; hour < 3; ++hour) {
        service->SyncAccount();
        clock.Advance(3600);
    }
    EXPECT_THAT(shown.Get(), ElementsAre(HasSubstr("has expired. Please ask the administrator for a new key.")));
}

TEST_F(RemoteServices, ForcedSyncTellsWhatFailed) {
    service->DelayFutureRequests("some reason", 1000);
    service->SyncAccount();
    EXPECT_TRUE(network.requests.empty());

    network.FailWith<ConnectionException>();
    EXPECT_THROW(service->SyncAccount(true), ConnectionException);
    EXPECT_EQ(service->GetNextAccountSyncStatus(), "next account sync imminently") << "after the delay";
    network.AnswerWithAccount();
    service->SyncAccount(true);
    EXPECT_TRUE(service->IsFunctional());
}

TEST_F(RemoteServices, DoNotWorkWithoutKeyOrWhilePaused) {
    service->PausePlay();
    EXPECT_EQ(service->GetStatusString(), "Repository is paused!");
    EXPECT_TRUE(std::dynamic_pointer_cast<ServiceRepository>(StoreAndLoad(*service))->IsPaused());
    service->PausePlay();
    surroundings->pause_repo_sync = true;
    EXPECT_EQ(service->GetStatusString(), "All repositories are paused!");
    surroundings->pause_repo_sync = false;
    {
        DaemonHold hold(DaemonHold::REPOSITORY_SYNC);
        EXPECT_EQ(service->GetStatusString(), "All repositories are paused!");
    }
    service->SetCredentials(Credentials("example.com", 45871));
    EXPECT_EQ(service->GetStatusString(), "this service has no access key set");
    EXPECT_FALSE(service->CanSyncAccount());
    EXPECT_TRUE(service->CanSyncAccount(false));
}

TEST_F(RemoteServices, FailClearlyWithoutANetworkEngine) {
    surroundings->network = nullptr;
    EXPECT_THROW(service->Request(GET, "update"), ConnectionException);
    service->SyncAccount();
    EXPECT_EQ(service->GetStatusString(), "service is functional");
    EXPECT_EQ(service->GetNextAccountSyncStatus(), "next account sync imminently");
}

}  // namespace
}  // namespace tarvel::client

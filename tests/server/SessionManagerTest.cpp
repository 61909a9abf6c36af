#include <gmock/gmock.h>

#include "foundation/base/model/Constants.h"
#include "foundation/network/repository/Account.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "server/db/FileStore.h"
#include "server/http/TarvelSessionManagerServer.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"

namespace tarvel::server {
namespace {

using repository::Account;
using repository::AccountType;

const ServiceKey SERVICE{"service"};
const ServiceKey OTHER_SERVICE{"other service"};

// Answers what the session manager asks. The access key of an account is "access " and its account key.
class AccountsDB : public TarvelDB {
public:
    AccountsDB(Publisher& publisher, Workers& workers, const std::filesystem::path& folder)
        : TarvelDB(publisher, workers, folder, "accounts") {
        Serve(action::account_key_from_access_key, [](const ServiceKey&, const Bytes& access_key) {
            if (!access_key.str().starts_with("access ")) throw InsufficientCredentialsException("unknown");
            return Bytes(access_key.str().substr(7));
        });
        Serve(action::account, [this](const ServiceKey&, const Bytes& account_key) { return Load(account_key); });
        Serve(action::session,
              [this](const Bytes& session_key, const ServiceKey& service_key, const Bytes& account_key,
                     int64_t expires) { stored_.push_back({session_key, service_key, Load(account_key), expires}); });
        Serve(action::sessions, [this](const std::optional<ServiceKey>& service_key) {
            std::vector<StoredSession> result;
            for (StoredSession stored : stored_) {
                stored.account = Load(stored.account->GetAccountKey());
                if (!service_key || stored.service_key == *service_key) result.push_back(stored);
            }
            return result;
        });
        Serve(action::dirty_accounts, [this](const std::map<ServiceKey, std::vector<AccountPtr>>& accounts) {
            for (const auto& [service_key, dirty] : accounts) {
                for (const AccountPtr& account : dirty) {
                    account->SetClean();
                    saved_.push_back(account->GetAccountKey());
                }
            }
        });
    }
    ~AccountsDB() override { Stop(); }

    std::string title_ = "old type";
    std::vector<Bytes> saved_;

protected:
    void CreateDB() override {
        db_.Execute("CREATE TABLE version (version INTEGER);");
        db_.Execute("INSERT INTO version VALUES (?);", SOFTWARE_VERSION);
    }
    void UpdateDB(int) override {}
    void ManageDBError(JobDatabase& job, std::exception_ptr error) override { job.PutResult(error); }

private:
    AccountPtr Load(const Bytes& account_key) const {
        auto type = AccountType::GenerateNewAccountTypeFromParameters(title_, {}, std::make_shared<BandwidthRules>());
        return std::make_shared<Account>(account_key, type, 1, std::nullopt);
    }

    std::vector<StoredSession> stored_;
};

class SessionManager : public testing::Test {
protected:
    SessionManager() { db.Start(); }
    ~SessionManager() override {
        db.Stop();
        workers.Shutdown();
        workers.Join();
    }

    std::shared_ptr<TarvelSessionManagerServer> MakeManager() {
        auto manager = std::make_shared<TarvelSessionManagerServer>(db);
        manager->Start(publisher);
        return manager;
    }

    test::TestClock clock;
    test::TemporaryFolder folder;
    Publisher publisher;
    WorkerPools workers;
    AccountsDB db{publisher, workers, folder.path()};
};

TEST_F(SessionManager, SessionsShareTheirAccountAndOutliveARestart) {
    auto manager = MakeManager();
    auto [session_key, expires] = manager->AddSession(SERVICE, Bytes("access a"));
    auto [second_session_key, _] = manager->AddSession(SERVICE, Bytes("access a"));
    EXPECT_EQ(expires, GetNow() + 30 * 86400);
    EXPECT_NE(session_key, second_session_key);
    AccountPtr account = manager->GetAccount(SERVICE, session_key);
    EXPECT_EQ(account, manager->GetAccount(SERVICE, second_session_key));
    EXPECT_EQ(account, manager->GetAccountFromAccessKey(SERVICE, Bytes("access a")));
    EXPECT_THROW(manager->GetAccount(OTHER_SERVICE, session_key), SessionException);
    EXPECT_THROW(manager->AddSession(SERVICE, Bytes("b")), InsufficientCredentialsException);

    auto restarted = MakeManager();
    EXPECT_EQ(restarted->GetAccount(SERVICE, session_key), restarted->GetAccount(SERVICE, second_session_key));
    clock.Set(static_cast<double>(expires));
    EXPECT_TRUE(restarted->GetAccount(SERVICE, session_key));
    clock.Advance(1);
    EXPECT_THROW(restarted->GetAccount(SERVICE, session_key), SessionException);
}

TEST_F(SessionManager, ChangedTypesReachCachedAccountsWithoutLosingTheirUsage) {
    auto manager = MakeManager();
    auto session_key = manager->AddSession(SERVICE, Bytes("access a")).first;
    manager->GetAccount(SERVICE, session_key)->ReportRequestUsed();
    manager->AddSession(OTHER_SERVICE, Bytes("access b"));
    manager->GetAccountFromAccessKey(OTHER_SERVICE, Bytes("access b"))->ReportRequestUsed();
    EXPECT_THAT(manager->GetDirtyAccounts(), testing::SizeIs(2));

    db.title_ = "new type";
    publisher.pub(topic::update_all_session_accounts, SERVICE);
    publisher.Process();
    EXPECT_THAT(db.saved_, testing::ElementsAre(Bytes("a")));
    EXPECT_EQ(manager->GetAccount(SERVICE, session_key)->GetAccountType()->GetTitle(), "new type");
    EXPECT_THAT(manager->GetDirtyAccounts(), testing::ElementsAre(testing::Key(OTHER_SERVICE)));

    db.title_ = "newest type";
    manager->RefreshAccounts(SERVICE);
    EXPECT_EQ(manager->GetAccount(SERVICE, session_key)->GetAccountType()->GetTitle(), "newest type");

    manager->KeepOnlyServices({SERVICE});
    EXPECT_THAT(manager->GetDirtyAccounts(), testing::IsEmpty());
    EXPECT_TRUE(manager->GetAccount(SERVICE, session_key));
}

TEST(FileStore, KeepsFilesByTheirHashes) {
    test::TemporaryFolder folder;
    FileStore store(folder.path());
    store.CreateFolders();
    const Hash hash = Bytes::FromHex("0A" + std::string(62, 'F'));
    const std::string name = "0a" + std::string(62, 'f');
    EXPECT_EQ(store.GetExpectedFilePath(hash), folder / "0a" / name);
    EXPECT_TRUE(std::filesystem::is_directory(folder / "ff"));
    EXPECT_THROW(store.GetFilePath(hash), NotFoundException);
    EXPECT_THROW(store.GetThumbnailPath(hash), NotFoundException);
    std::filesystem::create_directory(store.GetExpectedThumbnailPath(hash));
    EXPECT_EQ(store.GetThumbnailPath(hash), folder / "0a" / (name + ".thumbnail"));
}

}  // namespace
}  // namespace tarvel::server

#pragma once

#include <memory>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "client/db/DB.h"
#include "client/media/results/FileInfoManager.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel::client {

// A hash that is easy to tell from others: 32 bytes made of the number.
Hash MakeHash(int number);
// Of a picture of 1000 bytes.
FileInfoManager MakeFileInfo();

// A real client database in a temporary folder, without a client around it.
//
//     class Siblings : public ClientDatabase {};
//     TEST_F(Siblings, …) {
//         db_->WriteSynchronous(action::content_updates, …);
//         EXPECT_EQ(1, Ask<int64_t>("SELECT count(*) FROM tag_siblings;"));
class ClientDatabase : public testing::Test {
protected:
    // Lets tests run code on the database's thread, with its families of tables at hand.
    class TestDB : public DB {
    public:
        TestDB(Publisher& publisher, Workers& workers, const std::filesystem::path& folder, RunningClient* client);
        ~TestDB() override { Stop(); }

        using DB::content_updates_;
        using DB::counters_;
        using DB::definitions_;
        using DB::directories_;
        using DB::files_;
        using DB::imports_;
        using DB::inbox_;
        using DB::mappings_;
        using DB::media_results_;
        using DB::perceptual_hashes_;
        using DB::services_;
        using DB::tag_pairs_;
        using TarvelDB::connection_;
        using TarvelDB::db_;
    };

    ClientDatabase();
    ~ClientDatabase() override;

    void Open();  // again, as at the next start of the program
    void Close();

    // Closes the database, and runs the code in a process of its own. The code must see to it that it is killed.
    void RunUntilKilled(const std::function<void()>& code);

    // Runs the code as one job. Its error arrives as the DBException that callers get.
    void Run(std::function<void(TestDB&)> code);
    void RunLater(std::function<void(TestDB&)> code);  // returns at once

    template <class T, class... Arguments>
    T Ask(const std::string& sql, const Arguments&... arguments) {
        T result{};
        Run([&](TestDB& db) { result = db.db_.template QueryOne<T>(sql, arguments...).value_or(T{}); });
        return result;
    }
    void Execute(const std::string& sql) {
        Run([&](TestDB& db) { db.db_.Execute(sql); });
    }

    // Adds a service through the action that the services window uses.
    ServiceKey AddService(ServiceType service_type, const std::string& name);

    // Puts files with consecutive numbers into "my files", and gives their ids. Their hashes are MakeHash(number).
    std::vector<HashId> AddFiles(int first_number, int count, const FileInfoManager& file_info = MakeFileInfo());

    // Has the rules between tags that a test gives it.
    struct Client : RunningClient {
        const TagSiblingsManager* GetTagSiblings() override { return siblings; }
        const TagCensorshipManager* GetTagCensorship() override { return censorship; }
        const TagSiblingsManager* siblings = nullptr;
        const TagCensorshipManager* censorship = nullptr;
    };

    test::TemporaryFolder folder_;
    Publisher publisher_;
    WorkerPools workers_;
    Client client_;
    std::unique_ptr<TestDB> db_;
};

}  // namespace tarvel::client

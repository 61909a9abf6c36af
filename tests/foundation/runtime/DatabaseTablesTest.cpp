#include <numeric>

#include <gtest/gtest.h>

#include "foundation/runtime/database/DatabaseMaintenance.h"
#include "foundation/runtime/database/DatabaseTables.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

std::vector<int64_t> Count(int64_t from, int64_t to) {
    std::vector<int64_t> numbers(static_cast<size_t>(to - from + 1));
    std::iota(numbers.begin(), numbers.end(), from);
    return numbers;
}

class DatabaseTablesTest : public testing::Test {
protected:
    DatabaseTablesTest() {
        db_.Execute("ATTACH ':memory:' AS mem;");
        db_.Execute("CREATE TABLE mem.hashes (id INTEGER PRIMARY KEY, name TEXT);");
        for (int64_t id : Count(1, 600)) db_.Execute("INSERT INTO mem.hashes VALUES (?, ?);", id, std::to_string(id));
    }

    int64_t CountTables() {
        return *db_.QueryOne<int64_t>(
            "SELECT (SELECT count(*) FROM mem.sqlite_master) + (SELECT count(*) FROM sqlite_temp_master WHERE name != "
            "'sqlite_sequence');");
    }

    Sqlite db_{":memory:"};
};

TEST_F(DatabaseTablesTest, SelectsFromLongLists) {
    auto ids = db_.SelectFromList<int64_t>("SELECT id FROM hashes WHERE id IN {};", Count(1, 600));
    EXPECT_EQ(Count(1, 600), ids);
    auto rows = db_.SelectFromList<int64_t, std::string>("SELECT id, name FROM hashes WHERE name IN {} ORDER BY id;",
                                                         std::set<std::string>{"7", "5", "none"});
    EXPECT_EQ((std::vector<std::tuple<int64_t, std::string>>{{5, "5"}, {7, "7"}}), rows);
    EXPECT_TRUE(db_.SelectFromList<int64_t>("SELECT id FROM hashes WHERE id IN {};", std::vector<int>()).empty());
}

TEST_F(DatabaseTablesTest, MakesIndexesBesideTheirTable) {
    CreateIndex(db_, "mem.hashes", {"name", "id"}, true);
    CreateIndex(db_, "mem.hashes", {"name", "id"}, true);
    EXPECT_EQ("CREATE UNIQUE INDEX hashes_name_id_index ON hashes (name, id)",
              db_.QueryOne<std::string>("SELECT sql FROM mem.sqlite_master WHERE type = 'index';"));
}

TEST_F(DatabaseTablesTest, CountsOnlyAsFarAsAsked) {
    EXPECT_TRUE(TableHasAtLeastRowCount(db_, "mem.hashes", 600));
    EXPECT_FALSE(TableHasAtLeastRowCount(db_, "mem.hashes", 601));
    EXPECT_FALSE(TableIsEmpty(db_, "mem.hashes"));
    db_.Execute("DELETE FROM hashes;");
    EXPECT_TRUE(TableIsEmpty(db_, "mem.hashes"));
}

TEST_F(DatabaseTablesTest, TemporaryTablesGoWithTheirObject) {
    int64_t before = CountTables();
    try {
        TemporaryIntegerTable table(db_, std::vector<int>{3, 1, 3}, "id");
        EXPECT_EQ((std::vector<std::string>{"1", "3"}),
                  db_.QueryList<std::string>("SELECT name FROM " + table.name() + " CROSS JOIN hashes USING (id);"));
        throw DataMissing("x");
    } catch (const DataMissing&) {
    }
    std::vector<std::vector<int64_t>> chunks;
    for (const auto& ids : ReadLargeIdQueryInSeparateChunks(db_, "SELECT id FROM hashes ORDER BY id;", 300)) {
        chunks.push_back(ids);
        db_.Execute("DELETE FROM hashes;");
    }
    EXPECT_EQ((std::vector<std::vector<int64_t>>{Count(1, 300), Count(301, 600)}), chunks);
    EXPECT_EQ(before, CountTables());
}

TEST(DatabaseMaintenance, KnowsWhetherATransactionFits) {
    constexpr uint64_t MB = 1048576;
    struct {
        TransactionSpace space;
        std::string answer;
    } cases[] = {
        {{.database_free = 110 * MB, .temporary_free = 110 * MB}, "You seem to have enough space!"},
        {{.database_free = 100 * MB, .temporary_free = 110 * MB},
         "I believe you need about 110MB on your db's partition, but you only seem to have 100MB."},
        {{.database_free = 110 * MB, .temporary_free = 100 * MB, .temporary_folder = "/tmp"},
         "I believe you need about 110MB on your temporary path's partition, which I think is /tmp, but you only seem "
         "to have 100MB."},
        {{.database_free = 200 * MB, .temporary_free = 200 * MB, .same_disk = true},
         "I believe you need about 220MB on your db's partition, which I think also holds your temporary path, but you "
         "only seem to have 200MB."},
        {{.in_memory = true, .available_memory = 120 * MB, .database_free = 110 * MB, .same_disk = true},
         "I believe you need about 110MB available memory, since you are running in no_db_temp_files mode, but you "
         "only "
         "seem to have 120MB."},
    };
    for (const auto& [space, answer] : cases) {
        EXPECT_EQ(std::pair(answer == cases[0].answer, answer), HasSpaceForDBTransaction(space, 100 * MB));
    }
}

TEST(DatabaseMaintenance, VacuumShrinksTheFile) {
    test::TemporaryFolder folder;
    auto path = folder / "a.db";
    {
        Sqlite db(path.string());
        db.Execute("PRAGMA journal_mode = WAL;");
        db.Execute("CREATE TABLE t (b BLOB);");
        db.Execute("INSERT INTO t VALUES (zeroblob(3000000));");
        db.Execute("DELETE FROM t;");
    }
    EXPECT_TRUE(CanVacuum(path));
    EXPECT_FALSE(CanVacuum(path, 1));
    EXPECT_GT(std::filesystem::file_size(path), 3000000u);
    VacuumDB(path);
    EXPECT_LT(std::filesystem::file_size(path), 10000u);
    EXPECT_EQ("wal", Sqlite(path.string()).QueryOne<std::string>("PRAGMA journal_mode;"));
    EXPECT_FALSE(CanVacuum(folder / "none" / "b.db"));
}

}  // namespace
}  // namespace tarvel

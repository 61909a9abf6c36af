#include "foundation/runtime/database/DatabaseTables.h"

#include <fmt/format.h>

#include "foundation/base/model/Keys.h"

namespace tarvel {

namespace {

// After an error that closed the connection there is nothing left to drop.
void Drop(Sqlite& db, const std::string& table) noexcept {
    try {
        db.Execute(fmt::format("DROP TABLE IF EXISTS {};", table));
    } catch (const std::exception&) {
    }
}

}  // namespace

void CreateIndex(Sqlite& db, const std::string& table, const std::vector<std::string>& columns, bool unique) {
    std::string name = table + "_";
    std::string list;
    for (const std::string& column : columns) {
        name += column + "_";
        list += (list.empty() ? "" : ", ") + column;
    }
    std::string bare_table = table.substr(table.find('.') + 1);  // the whole name if it has no schema
    db.Execute(fmt::format("{} INDEX IF NOT EXISTS {}index ON {} ({});", unique ? "CREATE UNIQUE" : "CREATE", name,
                           bare_table, list));
}

bool TableIsEmpty(Sqlite& db, const std::string& table) {
    return !TableHasAtLeastRowCount(db, table, 1);
}

bool TableHasAtLeastRowCount(Sqlite& db, const std::string& table, int64_t count) {
    return db.QueryOne<int64_t>(fmt::format("SELECT count(*) FROM (SELECT 1 FROM {} LIMIT ?);", table), count) == count;
}

std::string TemporaryIntegerTable::Create(Sqlite& db, const std::string& column) {
    std::string name = "mem.tempint" + GenerateKey().ToHex();
    db.Execute(fmt::format("CREATE TABLE {} ({} INTEGER PRIMARY KEY);", name, column));
    return name;
}

TemporaryIntegerTable::~TemporaryIntegerTable() {
    Drop(db_, name_);
}

ReadLargeIdQueryInSeparateChunks::ReadLargeIdQueryInSeparateChunks(Sqlite& db, const std::string& select,
                                                                   int64_t chunk_size)
    : db_(db), name_("temp.tempbigread" + GenerateKey().ToHex()), chunk_size_(chunk_size) {
    db.Execute(fmt::format("CREATE TABLE {} (job_id INTEGER PRIMARY KEY AUTOINCREMENT, temp_id INTEGER);", name_));
    try {
        size_ = db.Execute(fmt::format("INSERT INTO {} (temp_id) {}", name_, select));
    } catch (...) {
        Drop(db_, name_);
        throw;
    }
}

ReadLargeIdQueryInSeparateChunks::~ReadLargeIdQueryInSeparateChunks() {
    Drop(db_, name_);
}

void ReadLargeIdQueryInSeparateChunks::ReadNext() {
    ids_ = db_.QueryList<int64_t>(
        fmt::format("SELECT temp_id FROM {} WHERE job_id BETWEEN ? AND ? ORDER BY job_id;", name_), done_ + 1,
        done_ + chunk_size_);
    done_ += chunk_size_;
}

}  // namespace tarvel

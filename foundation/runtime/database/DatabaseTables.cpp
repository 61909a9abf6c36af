#include "foundation/runtime/database/DatabaseTables.h"

#include "foundation/base/model/Keys.h"

namespace tarvel {

namespace {

// After an error that closed the connection there is nothing left to drop.
void Drop(Sqlite& db, const std::string& table) noexcept {
    try {
        db.Execute("DROP TABLE IF EXISTS " + table + ";");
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
    db.Execute(std::string(unique ? "CREATE UNIQUE" : "CREATE") + " INDEX IF NOT EXISTS " + name + "index ON " +
               bare_table + " (" + list + ");");
}

bool TableIsEmpty(Sqlite& db, const std::string& table) {
    return !TableHasAtLeastRowCount(db, table, 1);
}

bool TableHasAtLeastRowCount(Sqlite& db, const std::string& table, int64_t count) {
    return db.QueryOne<int64_t>("SELECT count(*) FROM (SELECT 1 FROM " + table + " LIMIT ?);", count) == count;
}

std::string TemporaryIntegerTable::Create(Sqlite& db, const std::string& column) {
    std::string name = "mem.tempint" + GenerateKey().ToHex();
    db.Execute("CREATE TABLE " + name + " (" + column + " INTEGER PRIMARY KEY);");
    return name;
}

TemporaryIntegerTable::~TemporaryIntegerTable() {
    Drop(db_, name_);
}

ReadLargeIdQueryInSeparateChunks::ReadLargeIdQueryInSeparateChunks(Sqlite& db, const std::string& select,
                                                                   int64_t chunk_size)
    : db_(db), name_("temp.tempbigread" + GenerateKey().ToHex()), chunk_size_(chunk_size) {
    db.Execute("CREATE TABLE " + name_ + " (job_id INTEGER PRIMARY KEY AUTOINCREMENT, temp_id INTEGER);");
    try {
        size_ = db.Execute("INSERT INTO " + name_ + " (temp_id) " + select);
    } catch (...) {
        Drop(db_, name_);
        throw;
    }
}

ReadLargeIdQueryInSeparateChunks::~ReadLargeIdQueryInSeparateChunks() {
    Drop(db_, name_);
}

void ReadLargeIdQueryInSeparateChunks::ReadNext() {
    ids_ = db_.QueryList<int64_t>("SELECT temp_id FROM " + name_ + " WHERE job_id BETWEEN ? AND ? ORDER BY job_id;",
                                  done_ + 1, done_ + chunk_size_);
    done_ += chunk_size_;
}

}  // namespace tarvel

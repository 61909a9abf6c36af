// Reading and writing rows through the typed layer, beside the bare library.

#include <chrono>
#include <cstdio>

#include "bench/Stopwatch.h"
#include "foundation/runtime/database/Sqlite.h"

using namespace tarvel;

namespace {

constexpr int ROWS = 2000000;

void Print(const char* what, double floor, double ours) {
    std::printf("%-32s %6.0f ns/row, bare SQLite %6.0f ns/row: %.2f times\n", what, ours / ROWS * 1e9,
                floor / ROWS * 1e9, ours / floor);
}

}  // namespace

int main() {
    Sqlite db(":memory:");
    sqlite3* bare = nullptr;
    sqlite3_open_v2(":memory:", &bare, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    const char* create = "CREATE TABLE t (id INTEGER PRIMARY KEY, size INTEGER, name TEXT);";
    const char* insert = "INSERT INTO t VALUES (?, ?, ?);";
    const char* select = "SELECT id, size, name FROM t;";
    const char* find = "SELECT size FROM t WHERE id = ?;";
    const std::string name = "character:somebody";

    sqlite3_exec(bare, create, nullptr, nullptr, nullptr);
    db.Execute(create);

    sqlite3_stmt* statement = nullptr;
    double floor = MeasureSeconds(
        [&] {
            sqlite3_exec(bare, "DELETE FROM t;", nullptr, nullptr, nullptr);
            sqlite3_exec(bare, "BEGIN;", nullptr, nullptr, nullptr);
            sqlite3_prepare_v2(bare, insert, -1, &statement, nullptr);
            for (int i = 0; i < ROWS; ++i) {
                sqlite3_bind_int64(statement, 1, i);
                sqlite3_bind_int64(statement, 2, i * 7);
                sqlite3_bind_text(statement, 3, name.data(), static_cast<int>(name.size()), SQLITE_STATIC);
                sqlite3_step(statement);
                sqlite3_reset(statement);
            }
            sqlite3_finalize(statement);
            sqlite3_exec(bare, "COMMIT;", nullptr, nullptr, nullptr);
        },
        3);
    double ours = MeasureSeconds(
        [&] {
            db.Execute("DELETE FROM t;");
            db.Execute("BEGIN;");
            for (int i = 0; i < ROWS; ++i) db.Execute(insert, i, i * 7, name);
            db.Execute("COMMIT;");
        },
        3);
    Print("insert, one call each", floor, ours);

    int64_t sum = 0;
    floor = MeasureSeconds(
        [&] {
            sqlite3_prepare_v2(bare, select, -1, &statement, nullptr);
            while (sqlite3_step(statement) == SQLITE_ROW) {
                auto text = reinterpret_cast<const char*>(sqlite3_column_text(statement, 2));
                sum += sqlite3_column_int64(statement, 0) + sqlite3_column_int64(statement, 1) + text[0] +
                       sqlite3_column_bytes(statement, 2);
            }
            sqlite3_finalize(statement);
        },
        3);
    ours = MeasureSeconds(
        [&] {
            for (auto [id, size, text] : db.Query<int64_t, int64_t, std::string_view>(select)) {
                sum += id + size + text[0] + static_cast<int64_t>(text.size());
            }
        },
        3);
    Print("read all rows", floor, ours);

    floor = MeasureSeconds(
        [&] {
            sqlite3_prepare_v2(bare, find, -1, &statement, nullptr);
            for (int i = 0; i < ROWS; ++i) {
                sqlite3_bind_int64(statement, 1, i);
                sqlite3_step(statement);
                sum += sqlite3_column_int64(statement, 0);
                sqlite3_reset(statement);
            }
            sqlite3_finalize(statement);
        },
        3);
    ours = MeasureSeconds(
        [&] {
            for (int i = 0; i < ROWS; ++i) sum += *db.QueryOne<int64_t>(find, i);
        },
        3);
    Print("find one row, one call each", floor, ours);

    sqlite3_close(bare);
    return sum == 0;
}

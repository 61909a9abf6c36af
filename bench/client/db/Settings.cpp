// What the size of pages, the size of the cache and the shape of a statement do to the largest table of a large
// library: bare statements, each inside a savepoint as in a job.

#include "bench/client/db/LargeLibrary.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

const std::string TABLE = "specific_current_mappings_cache_2_5";

// Spread over the whole library. Others each time.
void ChooseFiles(Sqlite& db, int count) {
    static int64_t first = 0;
    int64_t step = *db.QueryOne<int64_t>("SELECT max(hash_id) FROM " + TABLE + ";") / count;
    db.Execute("DELETE FROM mem.files;");
    db.Execute("INSERT INTO mem.files SELECT hash_id FROM specific_files_cache_2_5 WHERE hash_id % ? = ?;", step,
               (first += 7) % step);
}

void PrintRow(const std::filesystem::path& path, int page_size, int cache_megabytes) {
    Sqlite db(path.string());
    db.Execute("PRAGMA journal_mode = WAL;");
    db.Execute("PRAGMA cache_size = -" + std::to_string(cache_megabytes * 1000) + ";");
    db.Execute("ATTACH ':memory:' AS mem;");
    db.Execute("CREATE TABLE mem.files (hash_id INTEGER PRIMARY KEY);");
    db.Execute("CREATE TABLE mem.rows (tag_id INTEGER, hash_id INTEGER, PRIMARY KEY (tag_id, hash_id)) WITHOUT ROWID;");
    auto measure = [&](int num_files, const std::vector<std::string>& statements) {
        ChooseFiles(db, num_files);
        db.Execute("BEGIN IMMEDIATE;");
        db.Execute("SAVEPOINT job;");
        double seconds = Time([&] {
            for (const std::string& statement : statements) db.Execute(statement);
        });
        db.Execute("ROLLBACK;");
        std::printf(" %15.1f", seconds * 1000);
    };
    const std::string of_files = " FROM " + TABLE + " WHERE hash_id IN (SELECT hash_id FROM mem.files)";
    std::printf("%5d %5d", page_size, cache_megabytes);
    measure(1, {"SELECT hash_id FROM " + TABLE + " WHERE tag_id = 1;"});
    measure(256, {"SELECT hash_id, tag_id" + of_files + ";"});
    measure(10000, {"INSERT INTO " + TABLE + " (hash_id, tag_id) SELECT hash_id, 99999999 FROM mem.files;"});
    measure(10000, {"DELETE" + of_files + ";"});
    measure(10000, {"INSERT INTO mem.rows SELECT tag_id, hash_id" + of_files + " ORDER BY tag_id, hash_id;",
                    "DELETE FROM " + TABLE + " WHERE (tag_id, hash_id) IN (SELECT tag_id, hash_id FROM mem.rows);"});
    std::printf("\n");
    std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
    const std::filesystem::path library = GetLargeLibrary(argc, argv);
    const std::filesystem::path copy = library.string() + ".pages.db";
    std::printf(" page cache    files of the     tags of 256    a new tag on   10,000 files'        the same\n");
    std::printf("bytes    MB  most used, ms       files, ms      10,000, ms   rows gone, ms      tag by tag\n");
    for (int page_size : {1024, 4096, 16384}) {
        std::filesystem::remove(copy);
        {
            Sqlite db((library / "client.caches.db").string());
            db.Execute("PRAGMA page_size = " + std::to_string(page_size) + ";");
            db.Execute("VACUUM INTO ?;", copy.string());
        }
        sync();
        for (int cache_megabytes : {10, 60, 200, 1000}) PrintRow(copy, page_size, cache_megabytes);
    }
    std::filesystem::remove(copy);
}

// How long the records of files take, beside plain reads of the rows of as many files, without the texts of tags.

#include "bench/client/db/LargeLibrary.h"
#include "client/media/db_actions/FileActions.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

void ReadRows(Sqlite& db, const std::vector<HashId>& hash_ids) {
    db.SelectFromList<HashId, Hash>("SELECT hash_id, hash FROM hashes WHERE hash_id IN {};", hash_ids);
    for (const char* sql :
         {"SELECT hash_id, size FROM files_info WHERE hash_id IN {};",
          "SELECT hash_id, timestamp FROM current_files WHERE service_id IN (1, 2) AND hash_id IN {};",
          "SELECT hash_id, tag_id FROM specific_current_mappings_cache_1_5 WHERE hash_id IN {};"}) {
        db.SelectFromList<HashId, int64_t>(sql, hash_ids);
    }
}

}  // namespace

int main(int argc, char** argv) {
    OpenLibrary db(argc, argv);
    std::mt19937_64 random(7);
    int64_t num_files = 0;
    db->Run([&](BenchDB& on) { num_files = *on.db_.QueryOne<int64_t>("SELECT max(hash_id) FROM files_info;"); });

    db->Run([](BenchDB& on) { on.inbox_.GetHashIds(); });  // timed with the boot

    auto choose = [&](size_t count) {
        std::vector<HashId> hash_ids;
        while (hash_ids.size() < count) hash_ids.push_back(1 + int64_t(random() % uint64_t(num_files)));
        return hash_ids;
    };

    for (size_t count : {size_t{256}, size_t{10000}}) {
        // Other files each time, as somebody sees who goes through search results.
        const int runs = count > 1000 ? 5 : 100;
        double floor = 0, seconds = 0;
        for (int run = 0; run < runs; ++run) {
            const std::vector<HashId> hash_ids = choose(count), others = choose(count);
            std::vector<MediaResultPtr> files;  // let go of outside of the measured time
            seconds += Time([&] { files = db->Read(action::media_results_from_ids, hash_ids); });
            db->Run([&](BenchDB& on) { floor += Time([&] { ReadRows(on.db_, others); }); });
        }
        seconds /= runs;
        floor /= runs;
        PrintFigure((std::to_string(count) + " media results").c_str(), seconds, floor);
    }
}

// How long the records of files take, beside one plain read of the same mappings.

#include "bench/client/db/LargeLibrary.h"
#include "client/media/FileActions.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

int main(int argc, char** argv) {
    OpenLibrary db(argc, argv);
    std::mt19937_64 random(7);
    int64_t num_files = 0;
    db->Run([&](BenchDB& on) { num_files = *on.db_.QueryOne<int64_t>("SELECT max(hash_id) FROM files_info;"); });

    for (size_t count : {size_t{256}, size_t{10000}}) {
        // Other files each time, as somebody sees who goes through search results.
        const int runs = count > 1000 ? 5 : 100;
        double floor = 0, seconds = 0;
        for (int run = 0; run < runs; ++run) {
            std::vector<HashId> hash_ids;
            while (hash_ids.size() < count) hash_ids.push_back(1 + int64_t(random() % uint64_t(num_files)));
            std::vector<MediaResultPtr> files;  // let go of outside of the measured time
            seconds += Time([&] { files = db->Read(media_results_from_ids, hash_ids); });
            db->Run([&](BenchDB& on) {
                floor += Time([&] {
                    on.db_.SelectFromList<HashId, TagId>(
                        "SELECT hash_id, tag_id FROM external_caches.specific_current_mappings_cache_2_5 WHERE hash_id "
                        "IN {};",
                        hash_ids);
                });
            });
        }
        seconds /= runs;
        floor /= runs;
        PrintFigure((std::to_string(count) + " media results").c_str(), seconds, floor);
    }
}

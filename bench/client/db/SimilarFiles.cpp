// How long it takes to find pictures that look like a given one, among a million or as many as the first argument says,
// and to search all of them for potential duplicates.

#include <random>

#include "bench/client/db/LargeLibrary.h"
#include "client/core/jobs/JobKey.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "foundation/runtime/system/TemporaryFiles.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

// Most pictures look like no other one; every tenth has some that do.
std::vector<uint64_t> MakeHashes(int64_t count) {
    std::mt19937_64 random(5);
    std::vector<uint64_t> hashes;
    while (static_cast<int64_t>(hashes.size()) < count) {
        const uint64_t bits = random();
        hashes.push_back(bits);
        for (int i = 0; i < 3 && hashes.size() % 10 == 0; ++i) {
            hashes.push_back(bits ^ (uint64_t{1} << (random() % 64)) ^ (uint64_t{1} << (random() % 64)));
        }
    }
    return hashes;
}

}  // namespace

int main(int argc, char** argv) {
    const int64_t num_files = argc > 1 ? std::atoll(argv[1]) : 1000000;
    RegisterBaseObjects();
    RegisterNetworkObjects();
    RegisterCoreObjects();
    RegisterMediaObjects();
    Publisher publisher;
    WorkerPools workers;
    const TemporaryDirectory folder = GetTempDir();
    {
        BenchDB db(publisher, workers, folder.path());
        db.Start();
        const std::vector<uint64_t> hashes = MakeHashes(num_files);
        db.Run([&](BenchDB& db) {
            std::vector<std::tuple<int64_t, Bytes>> rows;
            for (size_t i = 0; i < hashes.size(); ++i) {
                rows.emplace_back(static_cast<int64_t>(i) + 1, Bytes(&hashes[i], sizeof(hashes[i])));
            }
            db.db_.ExecuteMany("INSERT OR IGNORE INTO shape_perceptual_hashes VALUES (?, ?);", rows);
            db.db_.Execute(
                "INSERT INTO shape_perceptual_hash_map SELECT phash_id, phash_id FROM shape_perceptual_hashes;");
            db.db_.Execute("INSERT INTO current_files SELECT 1, phash_id, 0 FROM shape_perceptual_hashes;");
            db.db_.Execute("INSERT INTO shape_search_cache SELECT phash_id, NULL FROM shape_perceptual_hashes;");
        });
        PrintFigure("making the whole tree", Time([&] { db.WriteSynchronous(action::regenerate_similar_files); }));

        db.Run([&](BenchDB& db) {
            auto search = [&](int distance, int count) {
                std::mt19937_64 random(6);
                size_t found = 0;
                double seconds = Time([&] {
                    for (int i = 0; i < count; ++i) {
                        const auto hash_id = static_cast<HashId>(random() % hashes.size()) + 1;
                        found += db.perceptual_hashes_.Search(hash_id, distance).size();
                    }
                });
                return found > 0 ? seconds / count : 0;
            };
            auto look_at_all = [&] {
                uint64_t wanted = hashes[5], found = 0;
                for (uint64_t bits : hashes) found += GetDistance(bits, wanted) <= 4;
                if (found == 0) std::printf("nothing found\n");
            };
            const double floor = TimeBest(10, look_at_all);
            PrintFigure("files that look the same", search(0, 1000));
            PrintFigure("within 2 bits, the first search", search(2, 1), floor);
            PrintFigure("within 4 bits, the first search", search(4, 1), floor);
            PrintFigure("within 12 bits, which reads all hashes once", search(12, 1), floor);
            for (int distance : {2, 4, 8}) {
                const std::string name = "within " + std::to_string(distance) + " bits, each further search";
                PrintFigure(name.c_str(), search(distance, 100), floor);
            }
            std::mt19937_64 random(8);
            PrintFigure("a new file", Time([&] {
                                          for (HashId hash_id = num_files + 1; hash_id <= num_files + 100; ++hash_id) {
                                              uint64_t bits = random();
                                              db.perceptual_hashes_.AssociateFile(hash_id,
                                                                                  {Bytes(&bits, sizeof(bits))});
                                          }
                                      }) / 100);
        });

        // The floor finds only those that look the same, which needs no search.
        const auto search_all = [&](int distance) {
            db.Run([](BenchDB& db) {
                for (const char* table : {"potential_duplicate_pairs", "duplicate_files", "duplicate_file_members"}) {
                    db.db_.Execute(std::string("DELETE FROM ") + table + ";");
                }
                db.db_.Execute("UPDATE shape_search_cache SET searched_distance = NULL;");
            });
            return Time([&] {
                db.WriteSynchronous(action::maintain_similar_files_search_for_potential_duplicates, distance,
                                    std::make_shared<JobKey>(), std::nullopt);
            });
        };
        const double floor = search_all(0);
        for (int distance : {2, 4, 8}) {
            const std::string name = "all potential duplicates within " + std::to_string(distance) + " bits";
            PrintFigure(name.c_str(), search_all(distance), floor);
        }
    }
    workers.Shutdown();
    workers.Join();
}

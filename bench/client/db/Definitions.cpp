// What ids cost in a large library: texts for ids, ids for texts, and new ones.

#include "bench/client/db/LargeLibrary.h"
#include "foundation/base/model/Keys.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

int main(int argc, char** argv) {
    OpenLibrary library(argc, argv);
    std::mt19937_64 random(1);
    library->TimeAndUndo([&](BenchDB& db) {
        int64_t num_files = *db.db_.QueryOne<int64_t>("SELECT max(hash_id) FROM hashes;");
        std::vector<int64_t> ids;
        for (int i = 0; i < 10000; ++i) ids.push_back(1 + static_cast<int64_t>(random() % num_files));

        double floor = TimeBest(5, [&] {
            for (int64_t id : ids) db.db_.QueryOne<Hash>("SELECT hash FROM hashes WHERE hash_id = ?;", id);
        });
        std::vector<Hash> hashes;
        PrintFigure("10,000 hashes of ids",
                    TimeBest(5,
                             [&] {
                                 db.definitions_.ForgetCached();
                                 hashes = db.definitions_.GetHashes(ids);
                             }),
                    floor);
        PrintFigure("the same from memory", TimeBest(5, [&] { hashes = db.definitions_.GetHashes(ids); }));
        floor = TimeBest(5, [&] {
            for (const Hash& hash : hashes)
                db.db_.QueryOne<int64_t>("SELECT hash_id FROM hashes WHERE hash = ?;", hash);
        });
        PrintFigure("10,000 ids of hashes", TimeBest(5, [&] { db.definitions_.GetHashIds(hashes); }), floor);

        floor = TimeBest(5, [&] {
            for (int64_t id : ids)
                db.db_.QueryOne<std::string>("SELECT tag FROM local_tags_cache WHERE tag_id = ?;", id);
        });
        std::vector<std::string> tags;
        PrintFigure("10,000 tags of ids",
                    TimeBest(5,
                             [&] {
                                 db.definitions_.ForgetCached();
                                 db.definitions_.GetTags(ids);
                             }),
                    floor);
        for (int64_t id : ids) tags.push_back(db.definitions_.GetTag(id).str());
        floor = TimeBest(5, [&] {
            for (const auto& tag : tags) {
                db.db_.QueryOne<int64_t>("SELECT tag_id FROM local_tags_cache WHERE tag = ?;", tag);
            }
        });
        PrintFigure("10,000 ids of tags",
                    TimeBest(5,
                             [&] {
                                 for (const auto& tag : tags) db.definitions_.GetTagId(tag);
                             }),
                    floor);
        PrintFigure("10,000 new tags", Time([&] {
                        for (int i = 0; i < 10000; ++i) {
                            db.definitions_.GetTagId("creator:somebody new " + std::to_string(random()));
                        }
                    }));
        PrintFigure("10,000 new hashes", Time([&] {
                        for (int i = 0; i < 10000; ++i) db.definitions_.GetHashId(GenerateKey());
                    }));
    });
}

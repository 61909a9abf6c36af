// How long changes take in a large library: a tag for many files, deleting and archiving, and imports. Beside each
// stands what the same rows take as bare statements, and below it the next commit, which brings it to the disk.

#include "bench/client/db/LargeLibrary.h"
#include "client/core/Topics.h"
#include "client/db/common/ScratchFiles.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/ImportedFile.h"
#include "foundation/base/model/Keys.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

constexpr int NUM_FILES = 10000;

// Spread over the whole library, as the result of a search is. Others each time.
Hashes GetOtherFiles(BenchDB& db, int count) {
    static int64_t first = 0;
    first += 7;
    Hashes hashes;
    db.Run([&](BenchDB& inner) {
        int64_t step = *inner.db_.QueryOne<int64_t>("SELECT max(hash_id) FROM files_info;") / count;
        std::vector<HashId> hash_ids;
        for (int i = 0; i < count; ++i) hash_ids.push_back(1 + first % step + i * step);
        auto list = inner.definitions_.GetHashes(hash_ids);
        hashes = {list.begin(), list.end()};
    });
    return hashes;
}

// The middle one of three runs.
void Measure(BenchDB& db, const char* name, int num_files, const ServiceKey& service_key,
             const std::function<ContentUpdate(const Hashes&)>& make_update,
             const std::vector<std::string>& statements) {
    std::vector<double> floors, changes, commits;
    for (int run = 0; run < 3; ++run) {
        const Hashes hashes = GetOtherFiles(db, num_files);
        floors.push_back(db.TimeAndUndo([&](BenchDB& inner) {
            FillScratchFiles(inner.db_, inner.definitions_.GetHashIds(hashes));
            for (const std::string& statement : statements) inner.db_.Execute(statement);
        }));
    }
    for (int run = 0; run < 3; ++run) {
        auto updates = std::make_shared<const ServiceKeysToContentUpdates>(
            ServiceKeysToContentUpdates{{service_key, {make_update(GetOtherFiles(db, num_files))}}});
        db.CommitChanges();
        changes.push_back(Time([&] { db.WriteSynchronous(action::content_updates, updates, true); }));
        commits.push_back(Time([&] { db.CommitChanges(); }));
    }
    for (auto* times : {&floors, &changes, &commits}) std::ranges::sort(*times);
    PrintFigure(name, changes[1], floors[1]);
    PrintFigure("    its commit", commits[1]);
}

}  // namespace

int main(int argc, char** argv) {
    LibraryCopy copy(GetLargeLibrary(argc, argv));
    OpenLibrary library(copy.GetFolder());
    BenchDB& db = *library;
    for (const ServiceKey& service_key :
         {COMBINED_LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY, DEFAULT_LOCAL_TAG_SERVICE_KEY}) {
        db.Read(action::service_info, service_key);  // counts are kept from now on
    }
    // Scratch tables stay, so that taking a change back does not make SQLite read the whole schema anew.
    db.Run([](BenchDB& inner) {
        FillScratchFiles(inner.db_, std::vector<HashId>());
        MappingsChanges nothing;
        nothing.add.push_back({1, {}});
        inner.mappings_.UpdateMappings(5, nothing);
    });
    auto tag = [](const Hashes& hashes) {
        return ContentUpdate(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{GenerateKey().ToHex(), hashes});
    };
    auto remove = [](const Hashes& hashes) { return ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, hashes); };
    auto archive = [](const Hashes& hashes) {
        return ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, hashes);
    };
    const std::string in = " WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);";
    const std::string files = " hash_id FROM mem.scratch_files;";

    Measure(db, "a new tag on 10,000 files", NUM_FILES, DEFAULT_LOCAL_TAG_SERVICE_KEY, tag,
            {"INSERT INTO current_mappings_5 (tag_id, hash_id) SELECT 99999999," + files,
             "INSERT INTO specific_current_mappings_cache_1_5 (tag_id, hash_id) SELECT 99999999," + files,
             "INSERT INTO specific_current_mappings_cache_2_5 (tag_id, hash_id) SELECT 99999999," + files});
    const std::vector<std::string> to_trash = {
        "DELETE FROM specific_current_mappings_cache_2_5" + in,
        "INSERT OR IGNORE INTO specific_current_mappings_cache_3_5 (hash_id, tag_id) SELECT hash_id, tag_id FROM "
        "mem.scratch_files CROSS JOIN current_mappings_5 USING (hash_id);"};
    Measure(db, "deleting 64 files, as windows do at a time", 64, LOCAL_FILE_SERVICE_KEY, remove, to_trash);
    Measure(db, "deleting 10,000 files", NUM_FILES, LOCAL_FILE_SERVICE_KEY, remove, to_trash);
    const double rows_of_trash = TimeBest(5, [&] {
        db.Run([](BenchDB& inner) {
            inner.db_.QueryOne<int64_t>("SELECT sum(hash_id) FROM current_files WHERE service_id = 3;");
        });
    });
    PrintFigure("finding the 10 files that were longest in the trash",
                TimeBest(5, [&] { db.Read(action::trash_hashes, 10, std::nullopt); }), rows_of_trash);
    Measure(db, "archiving 10,000 files", NUM_FILES, LOCAL_FILE_SERVICE_KEY, archive, {"DELETE FROM file_inbox" + in});

    constexpr int imports = 200;
    auto import = [&](int number) {
        auto file = std::make_shared<ImportedFile>();
        file->hashes = {GenerateKey(), GenerateKey(), GenerateKey(), GenerateKey()};
        file->info = {.size = 100000 + number, .mime = IMAGE_PNG, .width = 100, .height = 100};
        file->perceptual_hashes = {Bytes(GenerateKey().str().substr(0, 8))};
        file->modified_timestamp = 1500000000;
        return file;
    };
    double seconds = db.TimeAndUndo([&](BenchDB& inner) {
        for (int i = 0; i < imports; ++i) inner.imports_.ImportFile(import(i));
    });
    PrintFigure("recording one import", seconds / imports);
}

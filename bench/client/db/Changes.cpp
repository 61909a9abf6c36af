// How long changes take in a large library: a tag for many files, deleting and archiving, and imports. Beside each
// stands what the same rows take as bare statements. Everything is taken back.

#include "bench/client/db/LargeLibrary.h"
#include "client/core/Topics.h"
#include "client/db/ScratchFiles.h"
#include "client/media/FileActions.h"
#include "client/media/ImportedFile.h"
#include "foundation/base/Keys.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

constexpr int NUM_FILES = 10000;

Hashes GetHashes(BenchDB& db) {
    Hashes hashes;
    db.Run([&](BenchDB& inner) {
        // Spread over the library, as the result of a search is.
        auto hash_ids = inner.db_.QueryList<HashId>(
            "SELECT hash_id FROM files_info WHERE hash_id % ((SELECT max(hash_id) FROM files_info) / ?) = 0 LIMIT ?;",
            NUM_FILES, NUM_FILES);
        auto list = inner.definitions_.GetHashes(hash_ids);
        hashes = {list.begin(), list.end()};
    });
    return hashes;
}

void Measure(BenchDB& db, const char* name, const ServiceKey& service_key, const ContentUpdate& update,
             const std::vector<std::string>& statements) {
    auto updates =
        std::make_shared<const ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{{service_key, {update}}});
    Hashes hashes = update.GetHashes();
    auto run = [&](const auto& work) { return std::min(db.TimeAndUndo(work), db.TimeAndUndo(work)); };
    double floor = run([&](BenchDB& inner) {
        FillScratchFiles(inner.db_, inner.definitions_.GetHashIds(hashes));
        for (const std::string& statement : statements) inner.db_.Execute(statement);
    });
    PrintFigure(name, run([&](BenchDB& inner) { inner.content_updates_.Apply(updates); }), floor);
}

}  // namespace

int main(int argc, char** argv) {
    OpenLibrary library(argc, argv);
    BenchDB& db = *library;
    for (const ServiceKey& service_key :
         {COMBINED_LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY, DEFAULT_LOCAL_TAG_SERVICE_KEY}) {
        db.Read(service_info, service_key);  // counts are kept from now on
    }
    // Scratch tables stay, so that taking a change back does not make SQLite read the whole schema anew.
    db.Run([](BenchDB& inner) {
        FillScratchFiles(inner.db_, std::vector<HashId>());
        MappingsChanges nothing;
        nothing.add.push_back({1, {}});
        inner.mappings_.UpdateMappings(5, nothing);
    });
    const Hashes hashes = GetHashes(db);
    const Hashes some(hashes.begin(), std::next(hashes.begin(), 64));
    const std::string in = " WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);";
    const std::string files = " hash_id FROM mem.scratch_files;";

    Measure(db, "a new tag on 10,000 files", DEFAULT_LOCAL_TAG_SERVICE_KEY,
            {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"a new tag", hashes}},
            {"INSERT INTO current_mappings_5 (tag_id, hash_id) SELECT 99999999," + files,
             "INSERT INTO specific_current_mappings_cache_1_5 (tag_id, hash_id) SELECT 99999999," + files,
             "INSERT INTO specific_current_mappings_cache_2_5 (tag_id, hash_id) SELECT 99999999," + files});
    const std::vector<std::string> to_trash = {
        "DELETE FROM specific_current_mappings_cache_2_5" + in,
        "INSERT INTO specific_current_mappings_cache_3_5 (hash_id, tag_id) SELECT hash_id, tag_id FROM "
        "mem.scratch_files CROSS JOIN current_mappings_5 USING (hash_id);"};
    Measure(db, "deleting 64 files, as windows do at a time", LOCAL_FILE_SERVICE_KEY,
            {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, some}, to_trash);
    Measure(db, "deleting 10,000 files", LOCAL_FILE_SERVICE_KEY, {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, hashes},
            to_trash);
    Measure(db, "archiving 10,000 files", LOCAL_FILE_SERVICE_KEY, {CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, hashes},
            {"DELETE FROM file_inbox" + in});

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

#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/core/RegisterCoreObjects.h"
#include "client/core/tag_rules/TagSearch.h"
#include "client/db/DB.h"
#include "client/db/common/Schema.h"
#include "client/media/RegisterMediaObjects.h"
#include "foundation/base/Collections.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/text/Tags.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/runtime/database/DatabaseMaintenance.h"
#include "foundation/runtime/threads/WorkerPools.h"

// The library that the database's benchmarks run on: a million files in "my files" (or as many as asked for), all of
// them in the inbox, as many tags on "my tags", and 50 mappings for each file. A few tags are on many files, most on
// hardly any. The same every time.
//
// It is made once, in some minutes, and kept in the folder that TARVEL_BENCH_FOLDER names, or ~/.cache/tarvel-bench.

namespace tarvel::client::bench {

constexpr int64_t MAPPINGS_OF_A_FILE = 50;
// On exactly so many files each (a tenth of them in a library of 100,000 files).
constexpr const char* TAG_ON_1000 = "bench:on 1000 files";
constexpr const char* TAG_ON_100000 = "bench:on 100000 files";

inline double Time(const std::function<void()>& work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The shortest of some runs.
inline double TimeBest(int runs, const std::function<void()>& work) {
    double best = Time(work);
    for (int i = 1; i < runs; ++i) best = std::min(best, Time(work));
    return best;
}

inline void PrintFigure(const char* name, double seconds, double floor = 0) {
    std::printf("%-50s %10.2f ms", name, seconds * 1000);
    if (floor > 0) std::printf("   floor %10.2f ms   %5.2f x", floor * 1000, seconds / floor);
    std::printf("\n");
    std::fflush(stdout);
}

// Lets benchmarks run code on the database's thread, with its families of tables at hand.
class BenchDB : public DB {
public:
    BenchDB(Publisher& publisher, Workers& workers, const std::filesystem::path& folder)
        : DB(publisher, workers, folder) {
        Serve(run_, [](const std::function<void()>& code) { code(); });
    }
    ~BenchDB() override { Stop(); }

    void Run(const std::function<void(BenchDB&)>& code) {
        WriteSynchronous(run_, [&] { code(*this); });
    }
    // Takes its changes back afterwards. Gives the time that they took.
    double TimeAndUndo(const std::function<void(BenchDB&)>& code) {
        double seconds = 0;
        struct Undo : std::exception {};
        try {
            Run([&](BenchDB& db) {
                seconds = Time([&] { code(db); });
                throw Undo();
            });
        } catch (const DBException& e) {
            if (std::string(e.what()).find("Undo") == std::string::npos) throw;
        }
        return seconds;
    }

    void InitDiskCache() override {}  // takes as long as the user wants

    using DB::content_updates_;
    using DB::counters_;
    using DB::definitions_;
    using DB::directories_;
    using DB::imports_;
    using DB::inbox_;
    using DB::mappings_;
    using DB::media_results_;
    using DB::perceptual_hashes_;
    using DB::services_;
    using TarvelDB::connection_;
    using TarvelDB::db_;

private:
    const WriteAction<void(std::function<void()>)> run_{"run"};
};

// ---- making it

class LibraryMaker {
public:
    LibraryMaker(std::filesystem::path folder, int64_t num_files) : folder_(std::move(folder)), num_files_(num_files) {}

    void Make() {
        std::printf("Making a library of %lld files in %s …\n", static_cast<long long>(num_files_), folder_.c_str());
        std::filesystem::create_directories(folder_);
        Publisher publisher;
        WorkerPools workers;
        {
            BenchDB db(publisher, workers, folder_);
            db.Start();
        }
        workers.Shutdown();
        workers.Join();
        // As a client does when it is first idle. That chooses the size of the pages.
        for (const auto& file : std::filesystem::directory_iterator(folder_)) {
            if (file.path().extension() == ".db") VacuumDB(file.path());
        }

        CountTags();
        std::thread main([this] { FillMain(); });
        std::thread master([this] { FillMaster(); });
        std::thread mappings([this] { FillMappings(); });
        FillCaches();
        main.join();
        master.join();
        mappings.join();

        Sqlite db;
        Open(db, "client.master.db", "external_master");
        db.Execute("COMMIT;");
        db.Execute("ATTACH ? AS external_caches;", (folder_ / "client.caches.db").string());
        MasterDefinitions(db).FillIntegerSubtags();
    }

private:
    // One of the files by itself, without protection against a crash.
    void Open(Sqlite& db, const char* file, const std::string& schema) {
        db.Open(":memory:");
        db.Execute("ATTACH ? AS " + schema + ";", (folder_ / file).string());
        db.Execute("PRAGMA " + schema + ".journal_mode = OFF;");
        db.Execute("PRAGMA " + schema + ".synchronous = OFF;");
        db.Execute("PRAGMA " + schema + ".cache_size = -200000;");
        db.Execute("PRAGMA threads = 2;");
        db.Execute("BEGIN;");
    }

    // As many tags as files; the first ones are on many.
    void CountTags() {
        int64_t num_mappings = num_files_ * MAPPINGS_OF_A_FILE;
        std::vector<double> weights(static_cast<size_t>(num_files_));
        double sum = 0;
        for (size_t i = 0; i < weights.size(); ++i) sum += weights[i] = std::pow(double(i) + 20, -0.75);
        std::mt19937_64 random(1);
        mappings_.reserve(static_cast<size_t>(num_mappings * 11 / 10));
        for (size_t i = 0; i < weights.size(); ++i) {
            auto count = static_cast<int64_t>(weights[i] / sum * double(num_mappings) + 0.5);
            count = std::clamp<int64_t>(count, 1, num_files_ / 3);
            if (i == 0) count = std::min<int64_t>(100000, num_files_ / 10);
            if (i == 1) count = std::min<int64_t>(1000, num_files_ / 10);
            auto tag_id = static_cast<int64_t>(i) + 1;
            double step = double(num_files_) / double(count);
            for (int64_t k = 0; k < count; ++k) {
                auto begin = static_cast<int64_t>(double(k) * step);
                auto end = std::max(static_cast<int64_t>(double(k + 1) * step), begin + 1);
                int64_t hash_id = 1 + begin + static_cast<int64_t>(random() % static_cast<uint64_t>(end - begin));
                mappings_.emplace_back(static_cast<uint32_t>(tag_id), static_cast<uint32_t>(hash_id));
            }
            counts_.push_back(count);
        }
    }

    std::string GetTag(int64_t tag_id) const {
        if (tag_id == 1) return TAG_ON_100000;
        if (tag_id == 2) return TAG_ON_1000;
        static constexpr const char* syllables[] = {"ka", "ro",  "mi", "ten", "sa",  "lu",  "bor", "ne",
                                                    "vi", "dar", "o",  "shi", "pel", "gra", "ton", "ye"};
        static constexpr const char* namespaces[] = {"",         "",           "",        "",       "",
                                                     "creator:", "character:", "series:", "person:"};
        std::string tag = namespaces[tag_id % 9];
        if (tag_id % 50 == 0) return "page:" + std::to_string(tag_id / 50);
        for (int64_t rest = tag_id, i = 0; rest > 0; rest /= 16, ++i) {
            if (i == 3) tag += ' ';
            tag += syllables[rest % 16];
        }
        return tag;
    }

    void FillMain() {
        Sqlite db;
        db.Open((folder_ / "client.db").string());
        db.Execute("PRAGMA journal_mode = OFF;");
        db.Execute("PRAGMA synchronous = OFF;");
        db.Execute("BEGIN;");
        std::mt19937_64 random(2);
        static constexpr Mime mimes[] = {IMAGE_JPEG, IMAGE_JPEG, IMAGE_JPEG, IMAGE_PNG, IMAGE_PNG, VIDEO_WEBM};
        for (int64_t hash_id = 1; hash_id <= num_files_; ++hash_id) {
            Mime mime = mimes[random() % std::size(mimes)];
            std::optional<int64_t> duration;
            if (mime == VIDEO_WEBM) duration = 1000 + random() % 300000;
            db.Execute("INSERT INTO files_info VALUES (?, ?, ?, ?, ?, ?, ?, ?, NULL);", hash_id,
                       10000 + random() % 5000000, mime, 100 + random() % 4000, 100 + random() % 4000, duration,
                       duration ? std::optional(*duration / 40) : std::nullopt, duration && random() % 2 == 0);
        }
        const std::string files = " SELECT hash_id FROM files_info;";
        for (int service_id : {1, 2}) {
            db.Execute("INSERT INTO current_files SELECT ?, hash_id, 1500000000 + hash_id * 60 FROM files_info;",
                       service_id);
        }
        db.Execute("INSERT INTO file_inbox" + files);
        db.Execute("COMMIT;");
    }

    void FillMaster() {
        Sqlite db;
        Open(db, "client.master.db", "external_master");
        std::mt19937_64 random(3);
        std::vector<std::pair<Hash, int64_t>> hashes;
        for (int64_t hash_id = 1; hash_id <= num_files_; ++hash_id) {
            uint64_t parts[4] = {random(), random(), random(), random()};
            hashes.emplace_back(Hash(parts, sizeof(parts)), hash_id);
        }
        db.ExecuteMany("INSERT INTO hashes (hash, hash_id) VALUES (?, ?);", hashes);

        MasterDefinitions definitions(db);
        for (int64_t tag_id = 1; tag_id <= num_files_; ++tag_id) {
            auto [tag_namespace, subtag] = SplitTag(GetTag(tag_id));
            int64_t namespace_id = definitions.GetNamespaceId(tag_namespace);
            auto subtag_id = db.QueryOne<int64_t>("SELECT subtag_id FROM subtags WHERE subtag = ?;", subtag);
            if (!subtag_id) {
                subtag_id = db.Insert("INSERT INTO subtags (subtag) VALUES (?);", subtag);
                db.Execute("INSERT INTO subtags_fts4 (docid, subtag) VALUES (?, ?);", *subtag_id,
                           ConvertSubtagToSearchable(subtag));
            }
            db.Execute("INSERT INTO tags VALUES (?, ?, ?);", tag_id, namespace_id, *subtag_id);
        }
        db.Execute("COMMIT;");
    }

    void FillMappings() {
        Sqlite db;
        Open(db, "client.mappings.db", "external_mappings");
        TableDefinition table = GetMappingsTables(5).front();
        Refill(db, table, "tag_id, hash_id", mappings_);
        db.Execute("COMMIT;");
    }

    void FillCaches() {
        // Sorted by files; the tags of each stay sorted.
        std::vector<uint32_t> places(static_cast<size_t>(num_files_) + 2);
        for (const auto& [tag_id, hash_id] : mappings_) ++places[hash_id + 1];
        for (size_t i = 1; i < places.size(); ++i) places[i] += places[i - 1];
        std::vector<std::pair<uint32_t, uint32_t>> by_file(mappings_.size());
        for (const auto& [tag_id, hash_id] : mappings_) by_file[places[hash_id]++] = {hash_id, tag_id};

        Sqlite db;
        Open(db, "client.caches.db", "external_caches");
        TableDefinition first = GetSpecificMappingsCacheTables(1, 5)[1];
        Refill(db, first, "hash_id, tag_id", by_file);
        SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(2, 5);
        // Sorted as the client does it: SQLite would copy the table as it is into pages without any room, each of which
        // then has to be split for its next row.
        db.Execute("INSERT INTO " + names.current + " SELECT * FROM " + first.name + " ORDER BY hash_id, tag_id;");

        for (int service_id : {1, 2}) {
            names = GenerateSpecificMappingsCacheTableNames(service_id, 5);
            for (int64_t hash_id = 1; hash_id <= num_files_; ++hash_id) {
                db.Execute("INSERT INTO " + names.files + " VALUES (?);", hash_id);
            }
            FillCounts(db, names.ac);
        }
        FillCounts(db, GenerateCombinedFilesMappingsCacheTableName(5));
        for (int64_t tag_id = 1; tag_id <= num_files_; ++tag_id) {
            std::string tag = GetTag(tag_id);
            db.Execute("INSERT INTO local_tags_cache VALUES (?, ?);", tag_id, tag);
        }
        db.Execute("COMMIT;");
    }

    void FillCounts(Sqlite& db, const std::string& table) {
        for (size_t i = 0; i < counts_.size(); ++i) {
            db.Execute("INSERT INTO " + table + " VALUES (?, ?, 0);", i + 1, counts_[i]);
        }
    }

    // Rows in the order of the table's key are appended; its index is sorted once, at the end.
    template <class Rows>
    static void Refill(Sqlite& db, const TableDefinition& table, const std::string& columns, const Rows& rows) {
        DropTables(db, {table});
        CreateTableWithoutIndexes(db, table);
        db.ExecuteMany("INSERT INTO " + table.name + " (" + columns + ") VALUES (?, ?);", rows);
        CreateIndexes(db, table);
    }

    const std::filesystem::path folder_;
    const int64_t num_files_;
    std::vector<std::pair<uint32_t, uint32_t>> mappings_;  // tag and file, sorted
    std::vector<int64_t> counts_;                          // by tag
};

// The folder of the library, which is made when it is missing. Benchmarks that write take their changes back, or work
// on a copy.
inline std::filesystem::path GetLargeLibrary(int64_t num_files) {
    const char* folder = std::getenv("TARVEL_BENCH_FOLDER");
    const char* home = std::getenv("HOME");
    std::filesystem::path base =
        folder ? std::filesystem::path(folder) : std::filesystem::path(home ? home : "/tmp") / ".cache/tarvel-bench";
    std::filesystem::path library = base / ("library-" + std::to_string(num_files));
    if (!std::filesystem::exists(library)) {
        std::filesystem::path unfinished = library;
        unfinished += ".new";
        std::filesystem::remove_all(unfinished);
        double seconds = Time([&] { LibraryMaker(unfinished, num_files).Make(); });
        std::filesystem::rename(unfinished, library);
        std::printf("… made in %.0f s\n", seconds);
    }
    return library;
}

// For a benchmark's main. The first argument of the program is the number of files.
inline std::filesystem::path GetLargeLibrary(int argc, char** argv) {
    RegisterBaseObjects();
    RegisterNetworkObjects();
    RegisterCoreObjects();
    RegisterMediaObjects();
    return GetLargeLibrary(argc > 1 ? std::atoll(argv[1]) : 1000000);
}

// A copy of a library, for as long as this object lives.
class LibraryCopy {
public:
    explicit LibraryCopy(const std::filesystem::path& library) : folder_(library.string() + ".copy") {
        std::filesystem::remove_all(folder_);
        std::filesystem::copy(library, folder_, std::filesystem::copy_options::recursive);
        // A client does not start without the folders of its file store.
        for (const std::string& prefix : IterateHexPrefixes()) {
            for (char kind : {'f', 't'})
                std::filesystem::create_directories(folder_ / "client_files" / (kind + prefix));
        }
        sync();
    }
    ~LibraryCopy() { std::filesystem::remove_all(folder_); }

    const std::filesystem::path& GetFolder() const { return folder_; }

private:
    const std::filesystem::path folder_;
};

class OpenLibrary {
public:
    OpenLibrary(int argc, char** argv) : OpenLibrary(GetLargeLibrary(argc, argv)) {}
    explicit OpenLibrary(std::filesystem::path folder) : folder_(std::move(folder)) {
        db_ = std::make_unique<BenchDB>(publisher_, workers_, folder_);
        boot_time_ = Time([this] { db_->Start(); });
    }
    ~OpenLibrary() {
        db_.reset();
        workers_.Shutdown();
        workers_.Join();
    }

    BenchDB* operator->() { return db_.get(); }
    BenchDB& operator*() { return *db_; }
    double GetBootTime() const { return boot_time_; }
    const std::filesystem::path& GetFolder() const { return folder_; }

private:
    Publisher publisher_;
    WorkerPools workers_;
    std::filesystem::path folder_;
    std::unique_ptr<BenchDB> db_;
    double boot_time_ = 0;
};

}  // namespace tarvel::client::bench

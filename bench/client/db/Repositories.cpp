// How quickly the content of a tag repository comes into a large library, and how long a click must wait meanwhile.

#include <atomic>
#include <random>

#include "bench/client/db/LargeLibrary.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/db_actions/RepositoryUpdateRows.h"
#include "foundation/base/model/Keys.h"
#include "foundation/network/repository/Metadata.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

constexpr int NUM_FILES = 50000;  // not held by the client
constexpr int NUM_TAGS = 20000;
constexpr int TAGS_OF_A_FILE = 20;
constexpr double WORK_TIME = 0.45;  // as while the user works with the client

ServiceKey AddRepository(BenchDB& db) {
    const ServiceKey service_key = GenerateKey();
    auto services = db.Read(action::services, {});
    services.push_back(GenerateService(service_key, TAG_REPOSITORY, "bench"));
    db.WriteSynchronous(action::update_services, services);
    return service_key;
}

void RemoveRepository(BenchDB& db, const ServiceKey& service_key) {
    auto services = db.Read(action::services, {});
    std::erase_if(services, [&](const ServicePtr& service) { return service->GetServiceKey() == service_key; });
    db.WriteSynchronous(action::update_services, services);
}

repository::DefinitionsUpdate MakeDefinitions() {
    repository::DefinitionsUpdate update;
    for (int i = 1; i <= NUM_FILES; ++i) update.AddRow({i, GenerateKey()});
    for (int i = 1; i <= NUM_TAGS; ++i) update.AddRow({i, "bench repository:" + std::to_string(i)});
    return update;
}

// A few tags are on many files, most on hardly any.
repository::ContentUpdate MakeContent() {
    std::mt19937_64 random(3);
    std::vector<std::set<int64_t>> files(NUM_TAGS + 1);
    for (int file = 1; file <= NUM_FILES; ++file) {
        for (int i = 0; i < TAGS_OF_A_FILE; ++i) {
            const double position = std::uniform_real_distribution<double>()(random);
            files[static_cast<size_t>(std::pow(NUM_TAGS, position))].insert(file);
        }
    }
    repository::ContentUpdate update;
    for (int tag = 1; tag <= NUM_TAGS; ++tag) {
        const auto& its_files = files[static_cast<size_t>(tag)];
        if (its_files.empty()) continue;
        update.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD,
                       repository::ContentUpdate::MappingsRow{tag, {its_files.begin(), its_files.end()}}});
    }
    return update;
}

struct Result {
    double seconds = 0;
    double longest_call = 0;
    int64_t num_rows = 0;
};

template <class Action, class Update>
Result Process(BenchDB& db, const Action& action, const ServiceKey& service_key, const Update& update) {
    auto rows = std::make_shared<RepositoryUpdateRows>(update);
    const Hash hash = GenerateKey();
    Result result;
    while (!rows->IsFinished()) {
        const double seconds =
            Time([&] { result.num_rows += db.WriteSynchronous(action, service_key, hash, rows, nullptr, WORK_TIME); });
        result.seconds += seconds + Time([&] { db.CommitChanges(); });
        result.longest_call = std::max(result.longest_call, seconds);
        Sleep(0.05);
    }
    return result;
}

void Print(const char* what, const Result& result) {
    std::printf("%-50s %10.0f a second   longest call %.0f ms\n", what,
                static_cast<double>(result.num_rows) / result.seconds, result.longest_call * 1000);
    std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
    OpenLibrary library(argc, argv);
    BenchDB& db = *library;
    const ServiceKey service_key = AddRepository(db);
    Print("definitions", Process(db, action::process_repository_definitions, service_key, MakeDefinitions()));

    // Somebody clicks all the time.
    std::atomic<bool> is_done{false};
    double longest_wait = 0;
    std::thread user([&] {
        while (!is_done) {
            longest_wait = std::max(longest_wait, Time([&] { db.Read(action::file_notes, Hash()); }));
            Sleep(0.01);
        }
    });
    const repository::ContentUpdate content = MakeContent();
    const Result result = Process(db, action::process_repository_content, service_key, content);
    is_done = true;
    user.join();
    Print("mappings of files that are not held", result);
    PrintFigure("the longest wait of a click meanwhile", longest_wait);

    const double floor = db.TimeAndUndo([&](BenchDB& db) {
        db.db_.Execute(
            "CREATE TABLE external_mappings.floor (tag_id INTEGER, hash_id INTEGER, PRIMARY KEY (tag_id, hash_id)) "
            "WITHOUT ROWID;");
        db.db_.Execute("CREATE UNIQUE INDEX external_mappings.floor_index ON floor (hash_id, tag_id);");
        for (const auto& [tag_id, hash_ids] : content.GetNewMappings()) {
            for (int64_t hash_id : hash_ids) db.db_.Execute("INSERT INTO floor VALUES (?, ?);", tag_id, hash_id);
        }
    });
    std::printf("%-50s %10.0f a second\n", "floor: the same rows into one bare table",
                static_cast<double>(result.num_rows) / floor);
    RemoveRepository(db, service_key);
}

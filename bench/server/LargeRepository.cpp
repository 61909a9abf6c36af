// A tag repository with many mappings, and how long its server takes for what must not grow with them. The argument is
// the number of mappings in millions (50 for the size that is promised; some minutes and 6 GB).
//
// Wanted: an upload of 100 mappings under 5 ms, an update of a million mappings under 3 s, and small requests that
// never touch the database. Requests take all steps but those of the network.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <sys/resource.h>
#include <unistd.h>

#include "bench/Stopwatch.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/ClientToServerUpdate.h"
#include "foundation/network/repository/RepositoryProtocol.h"
#include "foundation/runtime/database/DatabaseTables.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "server/db/DB.h"
#include "server/http/Sites.h"

using namespace tarvel;
using namespace tarvel::server;

namespace {

constexpr int64_t NEW_MAPPINGS = 1000000;
constexpr int64_t HASHES_OF_A_TAG = 100;
constexpr int64_t NUM_HASHES = 1000000;
constexpr int REQUESTS = 200;
constexpr int64_t OLD = 1000, NEW = 2000;  // timestamps

constexpr WriteAction<void(std::function<void(Sqlite&)>)> run{"run"};

class BenchDB : public DB {
public:
    using DB::DB;
    void ServeRun() {
        Serve(run, [this](const std::function<void(Sqlite&)>& code) { code(db_); });
    }
    ~BenchDB() override { Stop(); }
};

int64_t GetMemory() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

// Each tag is on 100 of a million files. Every so many-th mapping is new, so that they lie all over the tables.
void Generate(Sqlite& db, int64_t num_mappings) {
    const std::string count = "WITH RECURSIVE n (i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n LIMIT ?) ";
    int64_t num_tags = num_mappings / HASHES_OF_A_TAG;
    db.Execute(count + "INSERT INTO hashes SELECT i + 1, CAST(printf('%032d', i) AS BLOB) FROM n;", NUM_HASHES);
    db.Execute(count + "INSERT INTO tags SELECT i + 1, 'tag ' || i FROM n;", num_tags);
    db.Execute("INSERT INTO repository_hash_id_map_2 SELECT master_hash_id, master_hash_id, ? FROM hashes;", OLD);
    db.Execute("INSERT INTO repository_tag_id_map_2 SELECT master_tag_id, master_tag_id, ? FROM tags;", OLD);

    db.Execute("DROP INDEX external_mappings.current_mappings_2_account_id_index;");
    db.Execute("DROP INDEX external_mappings.current_mappings_2_mapping_timestamp_index;");
    db.Execute(count +
                   "INSERT INTO current_mappings_2 SELECT i / 100 + 1, i % 100 * 10000 + i / 100 % 10000 + 1, 1, CASE "
                   "WHEN i % ? = 0 THEN ? ELSE ? END FROM n;",
               num_mappings, num_mappings / NEW_MAPPINGS, NEW, OLD);
    CreateIndex(db, "external_mappings.current_mappings_2", {"account_id"});
    CreateIndex(db, "external_mappings.current_mappings_2", {"mapping_timestamp"});
}

}  // namespace

int main(int argc, char** argv) {
    int64_t num_mappings = (argc > 1 ? std::atoll(argv[1]) : 2) * 1000000;
    RegisterBaseObjects();
    RegisterNetworkObjects();
    auto folder = std::filesystem::temp_directory_path() / ("tarvel-bench-" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    Publisher publisher;
    WorkerPools workers;
    {
        BenchDB db(publisher, workers, folder);
        db.ServeRun();
        db.Start();
        auto get_account = [&](const ServiceKey& service_key, const Bytes& key) {
            return db.Read(action::account, service_key,
                           db.Read(action::account_key_from_access_key, service_key, key));
        };
        AccountPtr administrator = get_account(
            SERVER_ADMIN_KEY,
            db.Read(action::access_key, SERVER_ADMIN_KEY, Bytes(std::string(DEFAULT_INITIAL_REGISTRATION_KEY))));
        ServiceKey service_key = GenerateKey();
        auto all = db.Read(action::services, {});
        all.push_back(ServerService::GenerateService(service_key, TAG_REPOSITORY, "large", 45871));
        Bytes key = db.WriteSynchronous(action::write_services, administrator, all)[service_key];

        double seconds = MeasureSeconds([&] {
            db.WriteSynchronous(run, [&](Sqlite& sqlite) { Generate(sqlite, num_mappings); });
            db.WriteSynchronous(action::create_update, service_key, 1, 2);  // puts all of it on the disk
        });
        std::printf("%lld mappings made in %.0f s\n", static_cast<long long>(num_mappings), seconds);

        int64_t memory = GetMemory();
        std::vector<int64_t> ids;
        double floor = MeasureSeconds([&] {
            db.WriteSynchronous(run, [&](Sqlite& sqlite) {
                int64_t sum = 0;
                for (auto [tag_id, hash_id] : sqlite.Query<int64_t, int64_t>(
                         "SELECT service_tag_id, service_hash_id FROM current_mappings_2 WHERE mapping_timestamp = ?;",
                         NEW)) {
                    sum += tag_id + hash_id;
                }
                ids.push_back(sum);
            });
        });
        seconds = MeasureSeconds([&] { db.WriteSynchronous(action::create_update, service_key, NEW, NEW + 1); });
        std::printf("an update of a million mappings: %.2f s, reading them alone %.2f s; %lld MB more memory\n",
                    seconds, floor, static_cast<long long>(GetMemory() - memory));

        auto sessions = std::make_shared<TarvelSessionManagerServer>(db);
        LiveServices live;
        live.Set(db.Read(action::services, {}));
        SiteContext context{db, *sessions, live, FileStore(db.GetFilesDir()), {}, {}, {}, {}};
        auto site = MakeSite(live.Find(service_key), context);
        std::string session_key = sessions->AddSession(service_key, key).first.ToHex();
        auto ask = [&](const std::string& method, const std::string& path, const std::string& bytes) {
            HttpRequest request;
            request.method = method;
            request.path = path;
            request.headers = {{"Cookie", "session_key=" + session_key}, {"Content-Type", "application/json"}};
            auto exchange = site->Begin(std::move(request));
            HttpBody body;
            body.Append(bytes);
            if (exchange->Answer(std::move(body)).status != 200) std::abort();
        };
        auto print_times = [](const char* what, const std::function<void(int)>& work) {
            double slowest = 0, total = 0;
            for (int i = 0; i < REQUESTS; ++i) {
                double seconds = MeasureSeconds([&] { work(i); });
                slowest = std::max(slowest, seconds);
                total += seconds;
            }
            std::printf("%s: %.3f ms, the slowest %.3f ms\n", what, total / REQUESTS * 1000, slowest * 1000);
        };

        // Known tags on known files, all over the tables.
        std::vector<std::string> uploads;
        for (int i = 0; i < REQUESTS; ++i) {
            auto upload = std::make_shared<repository::ClientToServerUpdate>();
            for (int j = 0; j < 100; ++j) {
                int64_t number = (i * 100 + j) * int64_t{7919};
                char hash[33];
                std::snprintf(hash, sizeof(hash), "%032lld", static_cast<long long>(number % NUM_HASHES));
                repository::Content::Mappings mappings{
                    "tag " + std::to_string(number % (num_mappings / HASHES_OF_A_TAG)), {Hash(std::string(hash))}};
                upload->AddContent(CONTENT_UPDATE_PEND,
                                   std::make_shared<repository::Content>(CONTENT_TYPE_MAPPINGS, mappings));
            }
            SerialisableDictionary arguments;
            arguments.Set("client_to_server_update", upload);
            uploads.push_back(repository::DumpTarvelArgsToNetworkBytes(arguments).str());
        }
        print_times("an upload of 100 mappings", [&](int i) { ask("POST", "/update", uploads[i]); });
        print_times("asking for the account", [&](int) { ask("GET", "/account", ""); });
    }
    workers.Shutdown();
    workers.Join();
    std::filesystem::remove_all(folder);
}

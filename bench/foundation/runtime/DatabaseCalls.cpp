// Small synchronous reads from one thread, alone and while another thread writes, beside the same statement run
// directly. Wanted: 20,000 a second.

#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <thread>
#include <unistd.h>

#include "foundation/base/model/Constants.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/WorkerPools.h"

using namespace tarvel;

namespace {

constexpr int READS = 100000;
constexpr const char* FIND = "SELECT size FROM files WHERE id = ?;";

constexpr ReadAction<int64_t(int64_t)> get_size{"get_size"};
constexpr WriteAction<void(int64_t)> set_size{"set_size"};

void Fill(Sqlite& db) {
    db.Execute("CREATE TABLE files (id INTEGER PRIMARY KEY, size INTEGER);");
    for (int i = 0; i < 10000; ++i) db.Execute("INSERT INTO files VALUES (?, ?);", i, i);
}

class BenchDB : public TarvelDB {
public:
    BenchDB(Publisher& publisher, Workers& workers, const std::filesystem::path& folder)
        : TarvelDB(publisher, workers, folder, "bench") {
        Serve(get_size, [this](int64_t id) { return *db_.QueryOne<int64_t>(FIND, id); });
        Serve(set_size, [this](int64_t id) { db_.Execute("UPDATE files SET size = size + 1 WHERE id = ?;", id); });
    }
    ~BenchDB() override { Stop(); }

private:
    void CreateDB() override {
        db_.Execute("CREATE TABLE version (version INTEGER);");
        db_.Execute("INSERT INTO version VALUES (?);", SOFTWARE_VERSION);
        Fill(db_);
    }
    void UpdateDB(int) override {}
    void ManageDBError(JobDatabase& job, std::exception_ptr error) override { job.PutResult(error); }
};

template <class Read>
double ReadsPerSecond(Read read) {
    int64_t sum = 0;
    auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < READS; ++i) sum += read(i % 10000);
    double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    return sum ? READS / seconds : 0;
}

}  // namespace

int main() {
    auto folder = std::filesystem::temp_directory_path() / ("tarvel-bench-" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    Sqlite direct((folder / "direct.db").string());
    direct.Execute("BEGIN;");
    Fill(direct);
    std::printf("directly:                  %8.0f reads/s\n",
                ReadsPerSecond([&](int64_t id) { return *direct.QueryOne<int64_t>(FIND, id); }));

    Publisher publisher;
    WorkerPools workers;
    {
        BenchDB db(publisher, workers, folder);
        db.Start();
        std::printf("by the database's thread:  %8.0f reads/s\n",
                    ReadsPerSecond([&](int64_t id) { return db.Read(get_size, id); }));

        std::atomic<bool> done{false};
        std::atomic<int64_t> writes{0};
        std::thread writer([&] {
            for (; !done; ++writes) db.WriteSynchronous(set_size, writes % 10000);
        });
        double reads = ReadsPerSecond([&](int64_t id) { return db.Read(get_size, id); });
        done = true;
        writer.join();
        std::printf("while another one writes:  %8.0f reads/s, %.0f writes/s\n", reads,
                    static_cast<double>(writes) * reads / READS);
    }
    workers.Shutdown();
    workers.Join();
    std::filesystem::remove_all(folder);
}

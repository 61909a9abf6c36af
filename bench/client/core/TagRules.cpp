// A million sibling and a million parent pairs, as a large repository has them: how long it takes to make maps of them,
// beside numbering as many texts in the standard library's table, and how long to look up 10,000 tags.
// Then how long searches wait while the maps are made anew. Other times are those of the processor.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <random>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <unordered_map>

#include "client/core/ClientConstants.h"
#include "client/core/tag_rules/ParentMaps.h"
#include "client/core/tag_rules/SiblingMaps.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "foundation/base/model/Constants.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/client/FakeServices.h"

namespace {

using namespace tarvel;
using namespace tarvel::client;

constexpr int NUM_PAIRS = 1'000'000;
const ServiceKey REPOSITORY{std::string(32, 'r')};
const ServiceKey LOCAL{"local tags"};

template <class Work>
double Measure(const char* what, const Work& work) {
    std::clock_t start = std::clock();
    work();
    double ms = 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    std::printf("%-60s %9.2f ms\n", what, ms);
    return ms;
}

ServiceKeysToStatusesToPairs MakePairs(const char* first, const char* second, int num_seconds) {
    std::mt19937 random(1);
    ServiceKeysToStatusesToPairs rows;
    auto& pairs = rows[REPOSITORY][CONTENT_STATUS_CURRENT];
    for (int i = 0; i < NUM_PAIRS; ++i) {
        pairs.emplace(first + std::to_string(random()), second + std::to_string(random() % num_seconds));
    }
    for (int i = 0; i < 100; ++i)
        rows[LOCAL][CONTENT_STATUS_CURRENT].emplace(std::to_string(i), "local " + std::to_string(i));
    return rows;
}

class Rows : public TarvelDB {
public:
    Rows(Publisher& publisher, Workers& workers, const std::filesystem::path& folder,
         const ServiceKeysToStatusesToPairs& pairs)
        : TarvelDB(publisher, workers, folder, "rows", {.minimum_free_space = 0}) {
        Serve(action::tag_siblings, [&pairs](const std::optional<ServiceKey>&) { return pairs; });
    }
    ~Rows() override { Stop(); }

protected:
    void CreateDB() override {
        db_.Execute("CREATE TABLE version (version INTEGER);");
        db_.Execute("INSERT INTO version (version) VALUES (?);", SOFTWARE_VERSION);
    }
    void UpdateDB(int) override {}
    void ManageDBError(JobDatabase& job, std::exception_ptr error) override { job.PutResult(error); }
};

struct OneRepository : test::FakeServices {
    OneRepository() : FakeServices({{REPOSITORY, TAG_REPOSITORY, "repository"}}) {}
};

long CountSleeps() {
    rusage usage{};
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_nvcsw;
}

// How long single questions take, in real time, while the work goes on. On a busy machine any of them may lose the
// processor for some milliseconds; those that wait for another thread sleep, and are told apart by that.
template <class Work>
void MeasureWaits(const char* what, const TagSiblingsManager& siblings, const Work& work) {
    std::atomic<bool> done = false;
    std::vector<double> times;
    double longest_wait = 0;
    size_t waits = 0;
    std::thread reader([&] {
        while (!done) {
            long sleeps = CountSleeps();
            auto start = std::chrono::steady_clock::now();
            siblings.CollapseTag(REPOSITORY, "character:name 1");
            times.push_back(
                std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
            if (CountSleeps() == sleeps) continue;
            ++waits;
            longest_wait = std::max(longest_wait, times.back());
        }
    });
    work();
    done = true;
    reader.join();
    std::ranges::sort(times);
    std::printf("%-60s %9.4f ms at worst, %.5f ms usually; %zu of %zu waited, %.4f ms at worst\n", what, times.back(),
                times[times.size() / 2], waits, times.size(), longest_wait);
}

void MeasureWaitsOfSearches(const ServiceKeysToStatusesToPairs& rows) {
    auto folder = std::filesystem::temp_directory_path() / ("tarvel-bench-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    Publisher publisher;
    WorkerPools workers;
    {
        JobSchedulers schedulers(workers);
        Rows db(publisher, workers, folder, rows);
        db.Start();
        OneRepository services;
        auto siblings = std::make_shared<TagSiblingsManager>(publisher, schedulers, services);
        siblings->Refresh(db);
        MeasureWaits("floor: questions while nothing happens", *siblings,
                     [] { std::this_thread::sleep_for(std::chrono::seconds(3)); });
        MeasureWaits("questions during a refresh of a million pairs", *siblings, [&] { siblings->Refresh(db); });
        schedulers.Shutdown();
    }
    workers.Shutdown();
    workers.Join();
    std::filesystem::remove_all(folder);
}

}  // namespace

int main() {
    ServiceKeysToStatusesToPairs sibling_rows = MakePairs("character:another name ", "character:name ", 300'000);
    ServiceKeysToStatusesToPairs parent_rows = MakePairs("character:name ", "series:a series ", 30'000);

    std::shared_ptr<SiblingMaps> siblings;
    std::unique_ptr<ParentMaps> parents;
    Measure("siblings: a million pairs", [&] {
        siblings = std::make_shared<SiblingMaps>(sibling_rows, std::vector{LOCAL}, std::vector{REPOSITORY});
    });
    Measure("parents: a million pairs", [&] {
        parents = std::make_unique<ParentMaps>(parent_rows, [&](const ServiceKey& key) {
            return std::shared_ptr<const SiblingGroups>(siblings, &siblings->Get(key));
        });
    });

    Measure("floor: number the siblings' texts in an unordered_map", [&] {
        std::unordered_map<std::string, int> numbers;
        for (const auto& [bad, good] : sibling_rows[REPOSITORY][CONTENT_STATUS_CURRENT]) {
            numbers.emplace(bad, numbers.size());
            numbers.emplace(good, numbers.size());
        }
    });

    std::mt19937 random(2);
    std::vector<TagText> tags;
    std::unordered_map<std::string_view, std::string_view> floor;
    for (const auto& [bad, good] : sibling_rows[REPOSITORY][CONTENT_STATUS_CURRENT]) {
        floor.emplace(bad, good);
        if (random() % 100 == 0) tags.emplace_back(bad);
    }
    std::ranges::shuffle(tags, random);
    tags.resize(5000);
    for (int i = 0; i < 5000; ++i) tags.emplace_back("a tag without siblings " + std::to_string(i));
    TagSet set(tags);
    for (int round = 0; round < 3; ++round) {
        size_t found = 0;
        Measure("floor: find 10,000 tags in an unordered_map", [&] {
            for (const TagText& tag : set) found += floor.contains(tag);
        });
        Measure("collapse 10,000 tags", [&] {
            TagSet result = siblings->Get(COMBINED_TAG_SERVICE_KEY).Collapse(set);
            found += result.size();
        });
        if (found == 0) return 1;
    }
    MeasureWaitsOfSearches(sibling_rows);
    Measure("drop the maps", [&] {
        siblings.reset();
        parents.reset();
    });
}

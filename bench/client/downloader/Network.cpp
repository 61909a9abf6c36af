// The network engine: a large download beside curl's, finding a URL's class, and a pass over waiting jobs.

#include <sys/resource.h>
#include <thread>

#include <fmt/format.h>

#include "bench/Stopwatch.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/downloader/services/Downloader.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/web/WebServer.h"

using namespace tarvel;
using namespace tarvel::client;

namespace {

rusage GetUsage() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage;
}

double GetProcessorMilliseconds() {
    return 1000.0 * static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

void MeasureURLClasses(int num_sites) {
    std::vector<URLClassPtr> url_classes;
    for (int i = 0; i < 500; ++i) {
        auto url_class = std::make_shared<URLClass>(fmt::format("class {:03}", i));
        url_class->netloc = fmt::format("site{}.com", i % num_sites);
        url_class->path_components[0].match = StringMatch::Fixed(fmt::format("kind{}", i));
        url_classes.push_back(url_class);
    }
    NetworkDomainManager manager;
    manager.SetURLClasses(url_classes);

    std::string url = fmt::format("https://site{}.com/kind499/page.php?id=123456&s=view", 499 % num_sites);
    double milliseconds = MeasureMilliseconds(
        [&] {
            for (int i = 0; i < 1000; ++i) {
                if (!manager.GetURLClass(url)) std::abort();
            }
        },
        5);
    fmt::print("URL class among 500, on {} sites: {:.1f} µs\n", num_sites, milliseconds);
}

void MeasureDownload(NetworkEngine& engine) {
    test::WebServer server;
    test::TemporaryFolder folder;
    server.Serve("/", {.body = std::string(1 << 20, 'x'), .repeat = 1024});
    std::filesystem::path path = folder.path() / "file";

    long memory = GetUsage().ru_maxrss;
    double ours = 1e9, curl = 1e9;
    for (int round = 0; round < 3; ++round) {
        ours = std::min(ours, MeasureSeconds([&] {
                            auto job = std::make_shared<NetworkJob>("GET", server.GetURL("/"),
                                                                    NetworkJobArguments{.temp_path = path});
                            engine.AddJob(job);
                            job->WaitUntilDone();
                        }));
        std::filesystem::remove(path);
        curl = std::min(curl, MeasureSeconds([&] { RunProcess({"curl", "-so", path, server.GetURL("/")}); }));
        std::filesystem::remove(path);
    }
    fmt::print("1 GB download: {:.2f} s, curl {:.2f} s ({:.0f} % of its speed); memory grew by {} MB\n", ours, curl,
               100 * curl / ours, (GetUsage().ru_maxrss - memory) / 1024);
}

// A rule with a short span keeps the jobs awake, so that each pass asks the bandwidth manager about all of them.
void MeasurePass(NetworkEngine& engine) {
    engine.bandwidth_manager().SetRules(GLOBAL_NETWORK_CONTEXT, BandwidthRules({{BANDWIDTH_TYPE_REQUESTS, 8, 1}}));
    engine.bandwidth_manager().ReportRequestUsed({GLOBAL_NETWORK_CONTEXT});
    for (int i = 0; i < 500; ++i) {
        engine.AddJob(std::make_shared<NetworkJob>("GET", fmt::format("http://img.site{}.localhost:1/", i % 20)));
    }
    fmt::print("pass over 500 waiting jobs: {:.2f} ms\n", MeasureMilliseconds([&] { engine.ProcessJobs(); }, 10));
}

}  // namespace

int main() {
    MeasureURLClasses(50);
    MeasureURLClasses(1);

    Publisher publisher;
    WorkerPools workers;
    ClientOptions options;
    ServicesManager services(publisher);
    Downloader downloader({publisher, workers, options, services}, Downloader::Managers::MakeEmpty());
    downloader.Start();

    std::this_thread::sleep_for(std::chrono::seconds(1));
    double before = GetProcessorMilliseconds();
    std::this_thread::sleep_for(std::chrono::seconds(3));
    fmt::print("idle: {:.2f} ms of processor time a second\n", (GetProcessorMilliseconds() - before) / 3);

    MeasureDownload(downloader.network_engine());
    MeasurePass(downloader.network_engine());
    downloader.Shutdown();
    workers.Shutdown();
    workers.Join();
}

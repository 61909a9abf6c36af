// How much of the database's own rate a repository's processing reaches, how long a click waits meanwhile, and how
// quickly "review services" opens.

#include <random>
#include <thread>

#include "bench/Stopwatch.h"
#include "client/controller/Controller.h"
#include "client/downloader/services/RepositorySync.h"
#include "client/gui/manage/services/ReviewServicesPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/windows/Frames.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/db_actions/RepositoryUpdateRows.h"
#include "foundation/base/Clock.h"
#include "foundation/base/model/Keys.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/network/repository/Metadata.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

using namespace tarvel;
using namespace tarvel::client;

namespace {

constexpr int NUM_FILES = 25000;
constexpr int NUM_TAGS = 5000;
constexpr int TAGS_OF_A_FILE = 10;
constexpr int NUM_CONTENT_UPDATES = 2;

// Runs the work on a thread, while this one runs the windows.
void OnWorker(const std::function<void()>& work) {
    std::atomic<bool> done = false;
    std::jthread thread([&] {
        work();
        done = true;
    });
    while (!test::WaitFor([&] { return done.load(); })) {
    }
}

ServiceKey AddService(Controller& controller, ServiceType type, const std::string& name) {
    auto services = controller.services_manager().GetServices();
    services.push_back(GenerateService(GenerateKey(), type, name));
    controller.SetServices(services);
    return services.back()->GetServiceKey();
}

void AddUpdate(TarvelDB& db, const ServiceKey& service_key, repository::Metadata& metadata,
               const SerialisableBase& update, Mime mime) {
    const Bytes bytes = update.DumpToNetworkBytes();
    metadata.AppendUpdate({GetSHA256(bytes)}, 0, GetNow(), GetNow());
    db.WriteSynchronous(action::associate_repository_update_hashes, service_key, metadata.GetSlice(0));
    db.WriteSynchronous(action::import_update, bytes, GetSHA256(bytes), mime);
}

// A few tags are on many files, most on hardly any.
repository::ContentUpdate MakeContent(int seed) {
    std::mt19937_64 random(seed);
    std::map<int64_t, std::set<int64_t>> files;
    for (int i = 0; i < NUM_FILES * TAGS_OF_A_FILE; ++i) {
        files[static_cast<int64_t>(std::pow(NUM_TAGS, std::uniform_real_distribution<>()(random)))].insert(
            1 + i / TAGS_OF_A_FILE);
    }
    repository::ContentUpdate update;
    for (const auto& [tag, its_files] : files) {
        update.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD,
                       repository::ContentUpdate::MappingsRow{tag, {its_files.begin(), its_files.end()}}});
    }
    return update;
}

// Returns the rows a second, and prints them. With `through_sync` the client does the work as for "process now";
// without, the rows go straight to the database.
double MeasureProcessing(bool through_sync) {
    test::TemporaryFolder folder;
    test::TestClient client(folder.path());
    double rate = 0;
    OnWorker([&] {
        Controller& controller = client.controller();
        TarvelDB& db = controller.db();
        RepositorySync& sync = controller.repository_sync();
        sync.SetRest(0);
        const ServiceKey key = AddService(controller, TAG_REPOSITORY, "bench");

        repository::Metadata metadata;
        repository::DefinitionsUpdate definitions;
        for (int i = 1; i <= NUM_FILES; ++i) definitions.AddRow({i, GenerateKey()});
        for (int i = 1; i <= NUM_TAGS; ++i) definitions.AddRow({i, fmt::format("bench:{}", i)});
        AddUpdate(db, key, metadata, definitions, APPLICATION_TARVEL_UPDATE_DEFINITIONS);
        sync.SyncProcessUpdates(key, MAINTENANCE_FORCED);

        std::vector<std::shared_ptr<RepositoryUpdateRows>> all_rows;
        double num_rows = 0;
        for (int i = 0; i < NUM_CONTENT_UPDATES; ++i) {
            const repository::ContentUpdate content = MakeContent(i);
            AddUpdate(db, key, metadata, content, APPLICATION_TARVEL_UPDATE_CONTENT);
            all_rows.push_back(std::make_shared<RepositoryUpdateRows>(content));
            num_rows += static_cast<double>(content.GetNumRows());
        }
        db.CommitChanges();

        double longest_wait = 0;
        std::jthread user([&](const std::stop_token& stop) {
            for (; !stop.stop_requested(); Sleep(0.02)) {
                controller.ResetIdleTimer();
                longest_wait =
                    std::max(longest_wait, MeasureMilliseconds([&] { db.Read(action::file_notes, Hash()); }));
            }
        });
        rate = num_rows / MeasureSeconds([&] {
                   if (through_sync) return sync.SyncProcessUpdates(key, MAINTENANCE_FORCED);
                   for (const auto& rows : all_rows) {
                       while (!rows->IsFinished()) {
                           db.WriteSynchronous(action::process_repository_content, key, GenerateKey(), rows, nullptr,
                                               0.45);
                           db.CommitChanges();
                       }
                   }
               });
        user = {};
        std::printf("%-40s %10.0f rows a second   a click waits %.0f ms at most\n",
                    through_sync ? "content, through the synchronisation" : "content, by the database alone", rate,
                    longest_wait);
    });
    return rate;
}

void MeasureReviewServices() {
    test::TemporaryFolder folder;
    test::TestClient client(folder.path());
    OnWorker([&] {
        for (int i = 0; client.controller().services_manager().GetServices().size() < 30; ++i) {
            AddService(client.controller(), ADDREMOVABLE_SERVICES[i % ADDREMOVABLE_SERVICES.size()],
                       fmt::format("service {}", i));
        }
    });
    client.Settle();
    const double milliseconds = MeasureMilliseconds([&] {
        test::WaitUntilPainted(
            *ShowInFrame<ReviewServicesPanel>(&client.main_window(), "review services", client.context()));
    });
    std::printf("%-40s %10.0f ms\n", "review services opens with 30 services", milliseconds);
}

}  // namespace

int main() {
    test::StartToolkit();
    const double floor = MeasureProcessing(false);
    const double rate = MeasureProcessing(true);
    std::printf("%-40s %10.0f %%\n", "share of the database's rate", 100 * rate / floor);
    MeasureReviewServices();
    test::StopToolkit();
}

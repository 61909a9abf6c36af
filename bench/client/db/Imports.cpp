// How long 1,000 small JPEGs take to become files of the library, by one importer and by several, beside the bare work
// on their bytes.

#include <cstdio>
#include <filesystem>
#include <memory>

#include "bench/client/db/BareImport.h"
#include "client/core/RegisterCoreObjects.h"
#include "client/db/DB.h"
#include "client/media/RegisterMediaObjects.h"
#include "client/media/store/FileImportJob.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "foundation/runtime/threads/WorkerPools.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace fs = std::filesystem;

namespace {

constexpr int COUNT = 1000;

struct StoreClient : RunningClient {
    std::shared_ptr<ClientFilesManager> files;
    bool IsFileMissing(const Hash& hash, Mime mime) override { return files->LocklessIsFileMissing(hash, mime); }
    void SyncNewFiles() override {
        if (files) files->SyncNewFiles();
    }
};

}  // namespace

int main() {
    cv::setNumThreads(1);
    RegisterBaseObjects();
    RegisterNetworkObjects();
    RegisterCoreObjects();
    RegisterMediaObjects();
    const TemporaryDirectory folder = GetTempDir(fs::current_path());  // on a real disk
    Publisher publisher;
    WorkerPools workers;
    StoreClient client;
    FileStoreHost host;
    const ClientOptions options;
    const LegacyOptionsSnapshot legacy_options(std::make_shared<LegacyOptions>());
    {
        DB db(publisher, workers, folder.path(), &client);
        db.Start();
        client.files = std::make_shared<ClientFilesManager>(db, publisher, workers, options, legacy_options, host);
        client.files->Initialise();

        double alone = 0;
        for (int num_importers : {1, 2, 4}) {
            const TemporaryDirectory pictures = GetTempDir(folder.path());
            const TemporaryDirectory target = GetTempDir(folder.path());
            WritePictures(pictures.path(), COUNT, num_importers);
            const double floor = Share(num_importers, pictures.path(), COUNT,
                                       [&](const fs::path& path) { DoBareWork(path, target.path()); });
            const double time = Share(num_importers, pictures.path(), COUNT, [&](const fs::path& path) {
                FileImportJob({db, *client.files, options, legacy_options}, path).DoWork();
            });
            if (num_importers == 1) alone = time;
            std::printf(
                "%d importers: %.2f ms a file, %.2f x the bare work of as many threads, %.2f x as fast as one\n",
                num_importers, time / COUNT * 1000, time / floor, alone / time);
        }
        std::printf("and onto the disk: %.0f ms\n", MeasureSeconds([&] { client.files->SyncNewFiles(); }) * 1000);
        client.files = nullptr;
    }
    workers.Shutdown();
    workers.Join();
}

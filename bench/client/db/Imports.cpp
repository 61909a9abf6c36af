// How long 1,000 small JPEGs take to become files of the library, by one importer and by several, beside the bare work
// on their bytes.

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>
#include <vector>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>
#include <openssl/evp.h>

#include "bench/Stopwatch.h"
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

void WritePictures(const fs::path& folder, int run) {
    cv::RNG random(static_cast<uint64_t>(run) + 1);
    for (int i = 0; i < COUNT; ++i) {
        cv::Mat shapes(48, 64, CV_8UC3), picture;
        random.fill(shapes, cv::RNG::UNIFORM, 0, 255);
        cv::resize(shapes, picture, {640, 480}, 0, 0, cv::INTER_CUBIC);
        cv::imwrite(folder / (std::to_string(i) + ".jpg"), picture);
    }
}

// How long several threads need for all pictures together.
template <class Work>
double Share(int num_threads, const fs::path& pictures, const Work& work) {
    return MeasureSeconds([&] {
        std::vector<std::thread> threads;
        for (int thread = 0; thread < num_threads; ++thread) {
            threads.emplace_back([&, thread] {
                for (int i = thread; i < COUNT; i += num_threads) work(pictures / (std::to_string(i) + ".jpg"));
            });
        }
        for (std::thread& thread : threads) thread.join();
    });
}

// Hashing, copying and shrinking as a short program would do it.
void DoBareWork(const fs::path& source, const fs::path& target) {
    std::ifstream file(source, std::ios::binary);
    const std::string content(std::istreambuf_iterator(file), {});
    for (const EVP_MD* digest : {EVP_sha256(), EVP_md5(), EVP_sha1(), EVP_sha512()}) {
        unsigned char hash[EVP_MAX_MD_SIZE];
        EVP_Digest(content.data(), content.size(), hash, nullptr, digest, nullptr);
    }
    fs::copy_file(source, target / source.filename());
    cv::Mat small;
    cv::resize(cv::imread(source), small, {150, 112}, 0, 0, cv::INTER_AREA);
    cv::imwrite(target / (source.stem().string() + ".small.jpg"), small);
}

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
            WritePictures(pictures.path(), num_importers);
            const double floor =
                Share(num_importers, pictures.path(), [&](const fs::path& path) { DoBareWork(path, target.path()); });
            const double time = Share(num_importers, pictures.path(), [&](const fs::path& path) {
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

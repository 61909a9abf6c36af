#include "tests/support/client/FileStore.h"

#include "client/media/results/MediaResult.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/runtime/system/FileCopies.h"

namespace tarvel::client {

namespace fs = std::filesystem;

Bytes MakeJpeg(int number, int width, int height) {
    const auto size = static_cast<size_t>(width) * static_cast<size_t>(height);
    auto pixels = AllocatePixels(size * 3);
    for (size_t i = 0; i < size; ++i) {
        pixels[i * 3] = static_cast<uint8_t>(number * 37 + static_cast<int>(i % 97));
        pixels[i * 3 + 1] = static_cast<uint8_t>((number >> 4) * 53 + static_cast<int>(i / 211));
        pixels[i * 3 + 2] = static_cast<uint8_t>(number * 11);
    }
    return GenerateThumbnailBytesFromPixelArray({{width, height}, 3, pixels}, IMAGE_JPEG);
}

StoppedClock::StoppedClock() : clock_(static_cast<double>(time(nullptr)) + 7200) {}

FileStore::FileStore() {
    OpenStore();  // makes the folders
    db_ = nullptr;
    db_ = std::make_unique<TestDB>(publisher_, workers_, folder_.path(), &store_client_);
    db_->Start();
    legacy_options_.Update([](const auto& old) {
        auto options = std::make_shared<LegacyOptions>(*old);
        options->delete_to_recycle_bin = false;
        return options;
    });
    OpenStore();
}

// Workers may still use the database. There is none if a test ends while it is closed.
FileStore::~FileStore() {
    if (db_) db_->Shutdown();
    workers_.Shutdown();
    workers_.Join();
    Close();
}

void FileStore::OpenStore() {
    auto files = std::make_shared<ClientFilesManager>(*db_, publisher_, workers_, options_, legacy_options_, host_);
    files->Initialise();
    Run([&](TestDB&) { files_ = files; });  // its thread reads this
}

fs::path FileStore::WriteTemp(const Bytes& content) {
    static std::atomic<int> number{0};
    fs::path path = folder_ / ("temp" + std::to_string(++number));
    WriteFile(path, content, OnDisk::LATER);
    return path;
}

ImportFileStatus FileStore::Import(const Bytes& content, const FileImportOptions& options) {
    return FileImportJob({*db_, *files_, options_, legacy_options_}, WriteTemp(content),
                         std::make_shared<FileImportOptions>(options))
        .DoWork();
}

std::vector<fs::path> FileStore::ListStore(char kind) const {
    std::vector<fs::path> paths;
    for (const auto& entry : fs::recursive_directory_iterator(location_)) {
        const std::string folder = entry.path().parent_path().filename();
        if (entry.is_regular_file() && (folder[0] == kind || (kind == 'f' && folder == "importing")))
            paths.push_back(entry.path());
    }
    return paths;
}

void FileStore::DeleteForGood(const Hash& hash) {
    ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{hash});
    db_->WriteSynchronous(action::content_updates,
                          std::make_shared<const ServiceKeysToContentUpdates>(
                              ServiceKeysToContentUpdates{{COMBINED_LOCAL_FILE_SERVICE_KEY, {update}}}),
                          true);
}

}  // namespace tarvel::client

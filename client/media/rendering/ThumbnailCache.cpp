#include "client/media/rendering/ThumbnailCache.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/options/ClientOptions.h"
#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "client/media/store/ClientFilesManager.h"
#include "client/media/store/FileStoreTopics.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

constexpr double BATCH_SECONDS = 0.005;
constexpr size_t MAX_FILES_IN_BATCH = 32;
constexpr double SECONDS_BETWEEN_ATTEMPTS = 2;  // to reach a silent drive

// A lower score is quicker to render.
int GetEaseScore(Mime mime) {
    if (Contains(VIDEO, mime)) return 3;
    if (mime == IMAGE_APNG || mime == IMAGE_GIF) return 2;
    if (Contains(IMAGES, mime)) return 1;
    if (mime == APPLICATION_UNKNOWN || Contains(APPLICATIONS, mime) || Contains(AUDIO, mime)) return 0;
    return 5;
}

// Null for a file that has a thumbnail of its own.
const char* GetIconName(const MediaResult& file) {
    const Mime mime = file.GetMime();
    if (!file.GetLocationsManager()->ShouldIdeallyHaveThumbnail()) return "tarvel";
    if (Contains(MIMES_WITH_THUMBNAILS, mime)) return nullptr;
    if (Contains(AUDIO, mime)) return "audio";
    if (Contains(VIDEO, mime)) return "video";
    if (mime == APPLICATION_PDF) return "pdf";
    if (mime == APPLICATION_PSD) return "psd";
    return Contains(ARCHIVES, mime) ? "zip" : "tarvel";
}

}  // namespace

ThumbnailCache::ThumbnailCache(Publisher& publisher, const ClientOptions& options,
                               const LegacyOptionsSnapshot& legacy_options, ClientFilesManager& files,
                               FilesMaintenanceManager& maintenance)
    : publisher_(publisher),
      files_(files),
      maintenance_(maintenance),
      loader_(options, legacy_options, files, maintenance),
      cache_(legacy_options.Load()->thumbnail_cache_size, options.GetInteger("thumbnail_cache_timeout")) {
    LoadIcons();
}

void ThumbnailCache::Start(Workers& workers) {
    publisher_.sub(topic::clear_all_thumbnails, weak_from_this(), &ThumbnailCache::Clear);
    publisher_.sub(topic::clear_thumbnails, weak_from_this(), &ThumbnailCache::ClearThumbnails);
    publisher_.sub(topic::memory_maintenance_pulse, weak_from_this(), [this] { cache_.MaintainCache(); });
    workers.CallToThreadLongRunning("DAEMONWaterfall", [self = shared_from_this()] { self->DAEMONWaterfall(); });
}

void ThumbnailCache::Shutdown() {
    Lock lock(lock_);
    shutdown_ = true;
    changed_.NotifyAll();
}

// ---- icons

void ThumbnailCache::LoadIcons() {
    auto icons = std::make_shared<Icons>();
    for (const char* name : {"tarvel", "pdf", "psd", "audio", "video", "zip"}) {
        PixelArray pixels({1, 1}, 4, AllocateEmptyPixels(4));  // a missing icon file leaves the tile empty
        LogErrors([&] {
            const PixelArray icon =
                GeneratePixelArray(GetInstallation().static_dir / fmt::format("{}.png", name), IMAGE_PNG);
            pixels = ResizePixelArray(icon, GetThumbnailResolution(icon.GetResolution(), loader_.GetBoundingBox()));
        });
        icons->emplace(name, GenerateTarvelBitmapFromPixelArray(pixels));
    }
    icons_.Store(std::move(icons));
}

TarvelBitmapPtr ThumbnailCache::GetIcon(std::string_view name) const {
    return icons_.Load()->find(name)->second;
}

// ---- the cache

TarvelBitmapPtr ThumbnailCache::GetCachedThumbnail(const MediaResult& file) {
    const char* icon = GetIconName(file);
    return icon ? GetIcon(icon) : cache_.GetIfHasData(file.GetHash());
}

bool ThumbnailCache::HasThumbnailCached(const MediaResult& file) const {
    return GetIconName(file) || cache_.HasData(file.GetHash());
}

TarvelBitmapPtr ThumbnailCache::GetThumbnail(const MediaResultPtr& file) {
    while (true) {
        if (TarvelBitmapPtr cached = GetCachedThumbnail(*file)) return cached;
        uint64_t generation;
        {
            Lock lock(lock_);
            generation = generation_;
        }
        ThumbnailLoader::Result loaded;
        LogErrors([&] { loaded = loader_.Load(file); });
        TarvelBitmapPtr bitmap = loaded.pixels ? GenerateTarvelBitmapFromPixelArray(loaded.pixels) : GetIcon("tarvel");
        const bool is_lost = !loaded.pixels && !HasFolders(file->GetHash());

        Lock lock(lock_);
        if (generation != generation_) continue;  // the thumbnail size may have changed
        if (is_lost) lost_.insert(file->GetHash());
        if (loaded.needs_regeneration) {
            regeneration_queue_.emplace(MakeKey(*file), file);
            changed_.NotifyAll();
        }
        return cache_.AddData(file->GetHash(), std::move(bitmap));
    }
}

void ThumbnailCache::Clear() {
    LoadIcons();
    {
        Lock lock(lock_);
        ++generation_;
        cache_.Clear();
        waterfall_queue_.clear();
        silent_queue_.clear();
        regeneration_queue_.clear();
        lost_.clear();
        changed_.NotifyAll();
    }
    publisher_.pub(topic::redraw_all_thumbnails);
}

void ThumbnailCache::ClearThumbnails(const std::vector<Hash>& hashes) {
    for (const Hash& hash : hashes) cache_.DeleteData(hash);
}

// ---- the waterfall

ThumbnailCache::QueueKey ThumbnailCache::MakeKey(const MediaResult& file, const Bytes& page_key) {
    return {GetEaseScore(file.GetMime()), file.GetHash(), page_key};
}

void ThumbnailCache::Waterfall(const Bytes& page_key, const std::vector<MediaResultPtr>& files) {
    if (files.empty()) return;
    Lock lock(lock_);
    for (const MediaResultPtr& file : files) waterfall_queue_.insert_or_assign(MakeKey(*file, page_key), file);
    changed_.NotifyAll();
}

void ThumbnailCache::CancelWaterfall(const Bytes& page_key, const std::vector<MediaResultPtr>& files) {
    std::vector<Hash> postponed;
    {
        Lock lock(lock_);
        if (waterfall_queue_.empty() && silent_queue_.empty() && regeneration_queue_.empty()) return;
        for (const MediaResultPtr& file : files) {
            waterfall_queue_.erase(MakeKey(*file, page_key));
            silent_queue_.erase(MakeKey(*file, page_key));
            if (regeneration_queue_.erase(MakeKey(*file)) && !shutdown_) postponed.push_back(file->GetHash());
        }
        changed_.NotifyAll();
    }
    if (!postponed.empty()) maintenance_.ScheduleJob(postponed, REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL);
}

bool ThumbnailCache::DoingWork() const {
    Lock lock(lock_);
    return !waterfall_queue_.empty();
}

void ThumbnailCache::WaitUntilFree() const {
    Lock lock(lock_);
    while (!waterfall_queue_.empty() && !shutdown_ && !IsThreadShuttingDown()) changed_.WaitFor(lock_, 1);
}

void ThumbnailCache::DAEMONWaterfall() {
    while (WaitForWork()) {
        ReportErrors([this] {
            RenderBatch();
            RegenerateOne();
            LoadThoseThatAreBack();
        });
    }
}

// Returns false when the thread should end.
bool ThumbnailCache::WaitForWork() {
    Lock lock(lock_);
    while (!shutdown_ && !IsThreadShuttingDown()) {
        if (!silent_queue_.empty() && GetUptime() > next_attempt_) waterfall_queue_.merge(silent_queue_);
        if (!waterfall_queue_.empty()) return true;
        if (!lost_.empty() && GetUptime() > next_look_) return true;
        // Regeneration yields to the GUI thread, which draws the published batches.
        if (!regeneration_queue_.empty() && !publisher_.WorkToDo() && !publisher_.DoingWork()) return true;
        changed_.WaitFor(lock_, regeneration_queue_.empty() ? 1 : 0.02);
    }
    return false;
}

ThumbnailCache::Batch ThumbnailCache::GetBatch() const {
    const auto get_location = [this](const Queue::value_type& item) {
        return files_.GetLocation(FileStoreFolders::GetThumbnailPrefix(item.first.hash));
    };
    Batch batch;
    Lock lock(lock_);
    for (const auto& item : waterfall_queue_) {
        if (batch.size() == MAX_FILES_IN_BATCH) break;
        if (!batch.empty() && get_location(item) != get_location(batch.front())) break;
        batch.push_back(item);
    }
    return batch;
}

void ThumbnailCache::RenderBatch() {
    const auto batch = std::make_shared<const Batch>(GetBatch());
    if (batch->empty()) return;
    const auto bitmaps = std::make_shared<std::vector<TarvelBitmapPtr>>();
    const auto load = [self = shared_from_this(), batch, bitmaps] {
        const double stop_time = GetNowPrecise() + BATCH_SECONDS;
        for (const auto& [key, file] : *batch) {
            ReportErrors([&] { bitmaps->push_back(self->GetThumbnail(file)); }, [&] { bitmaps->push_back(nullptr); });
            if (TimeHasPassedPrecise(stop_time)) break;
        }
    };
    const std::string prefix = FileStoreFolders::GetThumbnailPrefix(batch->front().first.hash);
    bool has_answered = false;
    ReportErrors([&] { has_answered = files_.CallWithFolder(prefix, load); });

    std::map<Bytes, std::vector<LoadedThumbnail>> pages;
    {
        Lock lock(lock_);
        for (size_t i = 0; i < (has_answered ? bitmaps->size() : batch->size()); ++i) {
            const auto& [key, file] = (*batch)[i];
            Queue::node_type item = waterfall_queue_.extract(key);
            if (!item) continue;  // cancelled
            TarvelBitmapPtr bitmap = has_answered ? (*bitmaps)[i] : GetCachedThumbnail(*file);
            if (bitmap) {
                pages[key.page_key].push_back({file, std::move(bitmap)});
            } else if (!has_answered) {
                silent_queue_.insert(std::move(item));
                next_attempt_ = GetUptime() + SECONDS_BETWEEN_ATTEMPTS;
            }
        }
        if (waterfall_queue_.empty()) changed_.NotifyAll();
    }
    for (auto& [page_key, thumbnails] : pages)
        publisher_.pub(topic::waterfall_thumbnails, page_key, std::move(thumbnails));
}

void ThumbnailCache::RegenerateOne() {
    MediaResultPtr file;
    {
        Lock lock(lock_);
        if (!waterfall_queue_.empty() || regeneration_queue_.empty() || publisher_.WorkToDo()) return;
        file = regeneration_queue_.extract(regeneration_queue_.begin()).mapped();
    }
    const auto regenerate = [self = shared_from_this(), file] { self->loader_.Regenerate(file); };
    if (!files_.CallWithFolder(FileStoreFolders::GetFilePrefix(file->GetHash()), regenerate))
        maintenance_.ScheduleJob({file->GetHash()}, REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL);
}

bool ThumbnailCache::HasFolders(const Hash& hash) const {
    const auto exists = [this](const std::string& prefix) {
        const auto found = std::make_shared<bool>(false);
        const auto look = [found, folder = files_.GetLocation(prefix) / prefix] {
            std::error_code error;
            *found = std::filesystem::exists(folder, error);
        };
        return files_.CallWithFolder(prefix, look) && *found;
    };
    return exists(FileStoreFolders::GetThumbnailPrefix(hash)) && exists(FileStoreFolders::GetFilePrefix(hash));
}

void ThumbnailCache::LoadThoseThatAreBack() {
    std::vector<Hash> files;
    {
        Lock lock(lock_);
        if (lost_.empty() || GetUptime() <= next_look_) return;
        next_look_ = GetUptime() + SECONDS_BETWEEN_ATTEMPTS;
        files.assign(lost_.begin(), lost_.end());
    }
    std::map<std::pair<std::filesystem::path, std::filesystem::path>, bool> known;  // one look for all of a drive
    std::erase_if(files, [&](const Hash& hash) {
        const auto [found, is_new] = known.try_emplace({files_.GetLocation(FileStoreFolders::GetThumbnailPrefix(hash)),
                                                        files_.GetLocation(FileStoreFolders::GetFilePrefix(hash))});
        if (is_new) found->second = HasFolders(hash);
        return !found->second;
    });
    if (files.empty()) return;
    {
        Lock lock(lock_);
        for (const Hash& hash : files) lost_.erase(hash);
    }
    publisher_.pub(topic::clear_thumbnails, files);
    publisher_.pub(topic::new_thumbnails, files);
}

}  // namespace tarvel::client

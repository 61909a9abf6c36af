#pragma once

#include <compare>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "client/media/rendering/DataCache.h"
#include "client/media/rendering/TarvelBitmap.h"
#include "client/media/rendering/ThumbnailLoader.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class Publisher;
class Workers;
}  // namespace tarvel

namespace tarvel::client {

// The bitmap travels with its file, so a grid can draw it even if the cache has evicted it meanwhile.
struct LoadedThumbnail {
    MediaResultPtr file;
    TarvelBitmapPtr bitmap;
};

namespace topic {
inline constexpr Topic<Bytes /* page key */, std::vector<LoadedThumbnail>> waterfall_thumbnails{"waterfall_thumbnails"};
inline constexpr Topic<> redraw_all_thumbnails{"redraw_all_thumbnails"};
}  // namespace topic

// The thumbnails in memory, at the size in the user's options. A file without a thumbnail gets the icon of its type,
// and one whose thumbnail cannot be loaded the icon "tarvel". Pages queue the files that they show with Waterfall; a
// background thread loads them, the cheapest types first, and publishes topic::waterfall_thumbnails. Those on a drive
// that gives no answer, or is not there, follow when it is back.
//
// Thread-safe. The controller owns one in a shared_ptr.
class ThumbnailCache : public std::enable_shared_from_this<ThumbnailCache> {
public:
    // All must outlive it.
    ThumbnailCache(Publisher& publisher, const ClientOptions& options, const LegacyOptionsSnapshot& legacy_options,
                   ClientFilesManager& files, FilesMaintenanceManager& maintenance);

    void Start(Workers& workers);  // subscribes, and starts the waterfall thread
    void Shutdown();               // ends that thread and every wait for it

    // Never null. May wait for the disk and the database, so the GUI thread calls GetCachedThumbnail instead.
    TarvelBitmapPtr GetThumbnail(const MediaResultPtr& file);
    TarvelBitmapPtr GetCachedThumbnail(const MediaResult& file);  // null when it has to be loaded
    bool HasThumbnailCached(const MediaResult& file) const;

    void Waterfall(const Bytes& page_key, const std::vector<MediaResultPtr>& files);
    // A pending regeneration of one of the files becomes a scheduled file maintenance job.
    void CancelWaterfall(const Bytes& page_key, const std::vector<MediaResultPtr>& files);
    bool DoingWork() const;  // the waterfall queue is not empty
    void WaitUntilFree() const;

    void Clear();  // also fits the icons to the current thumbnail size
    void ClearThumbnails(const std::vector<Hash>& hashes);

private:
    // Queues are worked through in the order of this key.
    struct QueueKey {
        int ease_score;
        Hash hash;
        Bytes page_key;
        auto operator<=>(const QueueKey&) const = default;
    };
    using Queue = std::map<QueueKey, MediaResultPtr>;
    using Batch = std::vector<Queue::value_type>;
    using Icons = std::map<std::string, TarvelBitmapPtr, std::less<>>;

    static QueueKey MakeKey(const MediaResult& file, const Bytes& page_key = {});
    TarvelBitmapPtr GetIcon(std::string_view name) const;
    void LoadIcons();

    void DAEMONWaterfall();
    bool WaitForWork();
    // Returns the next files of the queue whose thumbnails lie in one location.
    Batch GetBatch() const;
    void RenderBatch();
    void RegenerateOne();
    bool HasFolders(const Hash& hash) const;  // those of the file and of its thumbnail
    void LoadThoseThatAreBack();

    Publisher& publisher_;
    ClientFilesManager& files_;
    FilesMaintenanceManager& maintenance_;
    ThumbnailLoader loader_;
    DataCache<const TarvelBitmap> cache_;
    Snapshot<Icons> icons_;

    mutable Mutex lock_;
    mutable Condition changed_;  // of the queues or shutdown_
    Queue waterfall_queue_ GUARDED_BY(lock_);
    Queue silent_queue_ GUARDED_BY(lock_);  // files on drives that gave no answer
    double next_attempt_ GUARDED_BY(lock_) = 0;
    std::set<Hash> lost_ GUARDED_BY(lock_);  // files that have the icon because a folder of theirs was not there
    double next_look_ GUARDED_BY(lock_) = 0;
    Queue regeneration_queue_ GUARDED_BY(lock_);
    uint64_t generation_ GUARDED_BY(lock_) = 0;  // rises when the cache is cleared; a load begun before is not cached
    bool shutdown_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel::client

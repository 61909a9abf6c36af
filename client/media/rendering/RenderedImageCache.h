#pragma once

#include <deque>
#include <memory>

#include "client/core/options/LegacyOptions.h"
#include "client/media/rendering/DataCache.h"
#include "client/media/rendering/ImageRenderer.h"

namespace tarvel {
class Workers;
}

namespace tarvel::client {

class MediaResult;

// The full-size images that were shown or prefetched lately. Thread-safe; only LoadNow waits for the disk. Owned by a
// shared_ptr, and its owner calls MaintainCache regularly.
//
// Only a few images are decoded at a time, the one asked for last first, and one that nobody holds any more is not
// decoded at all: holding down an arrow key in the viewer piles up neither threads nor memory.
class RenderedImageCache : public std::enable_shared_from_this<RenderedImageCache> {
public:
    RenderedImageCache(Workers& workers, ClientFilesManager& files, const ClientOptions& options,
                       const LegacyOptions& legacy_options);

    // The renderer of an image that is to be shown now. Poll its IsReady.
    ImageRendererPtr GetImageRenderer(const MediaResult& media);
    // For a worker that prefetches: returns when the renderer is ready.
    ImageRendererPtr LoadNow(const MediaResult& media);

    bool HasImageRenderer(const Hash& hash) const { return cache_.HasData(hash); }
    void Clear() { cache_.Clear(); }
    void MaintainCache() { cache_.MaintainCache(); }

private:
    ImageRendererPtr FindOrAdd(const MediaResult& media);
    void Enqueue(const ImageRendererPtr& renderer);
    ImageRendererPtr TakeNext();

    Workers& workers_;
    ClientFilesManager& files_;
    const ClientOptions& options_;
    DataCache<ImageRenderer> cache_;

    Mutex lock_;
    std::deque<std::weak_ptr<ImageRenderer>> queue_ GUARDED_BY(lock_);  // the newest is last
    // Finds a renderer that was evicted while a window still holds it.
    std::unordered_map<Hash, std::weak_ptr<ImageRenderer>> alive_ GUARDED_BY(lock_);
    int num_loaders_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client

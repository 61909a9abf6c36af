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

// The full-size images that were shown or prefetched lately. Thread-safe; no call waits for the disk. Owned by a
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
    // Loads an image that may be shown soon, after those that are to be shown now.
    void Prefetch(const MediaResult& media);

    bool HasImageRenderer(const Hash& hash) const { return cache_.HasData(hash); }
    void Clear() { cache_.Clear(); }
    void MaintainCache() { cache_.MaintainCache(); }

private:
    using Queue = std::deque<std::weak_ptr<ImageRenderer>>;

    ImageRendererPtr FindOrAdd(const MediaResult& media);
    void Enqueue(const ImageRendererPtr& renderer, bool shown_now);
    ImageRendererPtr TakeNext();

    Workers& workers_;
    ClientFilesManager& files_;
    const ClientOptions& options_;
    DataCache<ImageRenderer> cache_;

    Mutex lock_;
    Queue to_show_ GUARDED_BY(lock_);  // in both, the newest is last
    Queue to_prefetch_ GUARDED_BY(lock_);
    int num_loaders_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client

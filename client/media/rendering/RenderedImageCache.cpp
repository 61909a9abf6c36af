#include "client/media/rendering/RenderedImageCache.h"

#include "client/core/options/ClientOptions.h"
#include "client/media/results/MediaResult.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {
constexpr int MAX_LOADERS = 4;
}

RenderedImageCache::RenderedImageCache(Workers& workers, ClientFilesManager& files, const ClientOptions& options,
                                       const LegacyOptions& legacy_options)
    : workers_(workers),
      files_(files),
      options_(options),
      cache_(legacy_options.fullscreen_cache_size, options.GetInteger("image_cache_timeout")) {}

ImageRendererPtr RenderedImageCache::GetImageRenderer(const MediaResult& media) {
    ImageRendererPtr renderer = FindOrAdd(media);
    // The file may be back by the next time, so a failure is handed out once and then forgotten.
    if (renderer->HasFailed()) cache_.DeleteData(media.GetHash());
    Enqueue(renderer);
    return renderer;
}

ImageRendererPtr RenderedImageCache::LoadNow(const MediaResult& media) {
    ImageRendererPtr renderer = FindOrAdd(media);
    renderer->Load();
    return renderer;
}

ImageRendererPtr RenderedImageCache::FindOrAdd(const MediaResult& media) {
    if (ImageRendererPtr renderer = cache_.GetIfHasData(media.GetHash())) return renderer;
    ImageRendererPtr renderer;
    {
        Lock lock(lock_);
        std::erase_if(alive_, [](const auto& entry) { return entry.second.expired(); });
        std::weak_ptr<ImageRenderer>& known = alive_[media.GetHash()];
        renderer = known.lock();
        if (!renderer || renderer->HasFailed()) {
            known = renderer = std::make_shared<ImageRenderer>(media.GetFileInfoManager(), files_, options_);
        }
    }
    return cache_.AddData(media.GetHash(), std::move(renderer));
}

void RenderedImageCache::Enqueue(const ImageRendererPtr& renderer) {
    if (renderer->IsReady()) return;
    {
        Lock lock(lock_);
        queue_.push_back(renderer);
        if (num_loaders_ == MAX_LOADERS) return;
        ++num_loaders_;
    }
    try {
        workers_.CallToThread("load image", [self = shared_from_this()] {
            while (ImageRendererPtr next = self->TakeNext()) {
                CheckIfThreadShuttingDown();
                next->Load();
            }
        });
    } catch (const ShutdownException&) {
    }
}

// Returns null when nothing is left; the caller then no longer counts as a loader.
ImageRendererPtr RenderedImageCache::TakeNext() {
    Lock lock(lock_);
    while (!queue_.empty()) {
        ImageRendererPtr renderer = queue_.back().lock();
        queue_.pop_back();
        if (renderer) return renderer;
    }
    --num_loaders_;
    return nullptr;
}

}  // namespace tarvel::client

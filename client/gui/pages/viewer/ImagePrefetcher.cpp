#include "client/gui/pages/viewer/ImagePrefetcher.h"

#include <algorithm>

#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/rendering/RenderedImageCache.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_LOADING = 2;
constexpr double BROWSING_PAUSE = 0.6;  // seconds

}  // namespace

void ImagePrefetcher::SetRequests(std::vector<Request> requests, const Hash& shown) {
    requests_ = std::move(requests);
    std::ranges::sort(requests_, {}, &Request::delay);
    std::erase_if(results_, [&](const auto& result) {
        const auto is_for_it = [&](const Request& request) { return request.file->GetHash() == result.first; };
        return result.first != shown && std::ranges::none_of(requests_, is_for_it);
    });
    // The delays do not begin anew while the user flips quickly, or nothing would ever be loaded.
    const double now = GetNowPrecise();
    if (now - std::exchange(requested_at_, now) > BROWSING_PAUSE) delays_start_at_ = now;
    StartWork();
}

ScreenImage ImagePrefetcher::Find(const Hash& hash) const {
    const auto found = results_.find(hash);
    return found == results_.end() ? ScreenImage() : found->second.image;
}

void ImagePrefetcher::Stop() {
    tasks_.CancelAll();
    requests_.clear();
    results_.clear();
}

void ImagePrefetcher::StartWork() {
    for (const Request& request : requests_) {
        const auto result = results_.find(request.file->GetHash());
        if (result != results_.end() && result->second.size == request.size) continue;
        if (loading_.contains(request.file->GetHash())) continue;
        if (loading_.size() == MAX_LOADING) return;

        const double wait = delays_start_at_ + request.delay - GetNowPrecise();
        if (wait <= 0) {
            Load(request);
            continue;
        }
        if (std::exchange(timer_set_, true)) return;
        tasks_.CallLater(wait, "prefetch pictures", [this] {
            timer_set_ = false;
            StartWork();
        });
        return;
    }
}

void ImagePrefetcher::Load(const Request& request) {
    const Hash hash = request.file->GetHash();
    loading_.insert(hash);
    const auto load = [&cache = context_.image_cache(), request] {
        const ImageRendererPtr renderer = cache.LoadNow(*request.file);
        const PixelRect whole{0, 0, request.size.width, request.size.height};
        ScreenImage image;
        if (!renderer->HasFailed()) image.Assign(renderer->GetPixels(request.size, whole), request.size, whole);
        return image;
    };
    const auto finish = [this, hash, size = request.size](ScreenImage image) {
        loading_.erase(hash);
        results_[hash] = {size, std::move(image)};
        StartWork();
    };
    // A picture that fails here fails again when it is shown, and its error is reported then.
    tasks_.Run("prefetch picture", load, finish, {.on_error = [finish](const std::exception_ptr&) { finish({}); }});
}

}  // namespace tarvel::client

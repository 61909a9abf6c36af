#include "client/gui/pages/viewer/CanvasMediaList.h"

#include <cmath>
#include <span>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/viewer/FullscreenHoverFrameTop.h"
#include "client/gui/widgets/tags/TagListTopics.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/lists/MediaOptions.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

struct Walk {
    bool forward;
    int num_steps;
    double delay_per_step;
};
constexpr Walk PREFETCH_WALKS[] = {{true, 5, 0.1}, {false, 3, 0.2}};

}  // namespace

MediaList MakeViewerList(GUIContext& context, const std::vector<MediaResultPtr>& files) {
    MediaList list(context.services(), context.media_options(), LOCAL_FILE_SERVICE_KEY);
    list.AddMediaResults(files);
    return list;
}

CanvasMediaList::CanvasMediaList(wxWindow* parent, GUIContext& context, Bytes page_key, const MediaList& files,
                                 const std::optional<Hash>& first_hash)
    : CanvasWithHovers(parent, context, ViewType::MEDIA),
      page_key_(std::move(page_key)),
      list_(files),
      prefetcher_(this, context) {
    const std::set<MediaPtr> found = first_hash ? list_.GetMedia({*first_hash}) : std::set<MediaPtr>();
    entry_ = found.empty() ? list_.GetFirst() : *found.begin();
    tasks_.Post([this] { SetMedia(MediaPtr(entry_)); });

    tasks_.Subscribe(topic::content_updates_gui, [this](const ContentUpdatesPtr& updates) {
        ChangeList([&] { list_.ProcessContentUpdates(updates); });
        if (current_media_ && UpdatesTouchFile(*updates, current_media_->GetHash())) SetDirty();
    });
    tasks_.Subscribe(topic::service_updates_gui, [this](const ServiceUpdatesPtr& updates) {
        ChangeList([&] { list_.ProcessServiceUpdates(updates); });
        SetDirty();
    });
    context.publisher().pub(topic::set_focus, page_key_, nullptr);
}

void CanvasMediaList::CleanBeforeDestroy() {
    context_.publisher().pub(topic::set_focus, page_key_, entry_);
    prefetcher_.Stop();
    CanvasWithHovers::CleanBeforeDestroy();
}

void CanvasMediaList::SetMedia(const MediaPtr& media) {
    entry_ = media;
    CanvasWithHovers::SetMedia(media);
}

std::string CanvasMediaList::GetIndexString() const {
    const auto total = std::ssize(list_.GetSortedMedia());
    if (!current_media_ || !list_.HasMedia(*current_media_)) return fmt::format("-/{}", ToHumanInt(total));
    return ConvertValueRangeToPrettyString(static_cast<int64_t>(list_.GetMediaIndex(*current_media_)) + 1, total);
}

void CanvasMediaList::AddMediaResults(const Bytes& page_key, const std::vector<MediaResultPtr>& media_results) {
    if (page_key != page_key_) return;
    std::vector<MediaResultPtr> files = media_results;
    std::erase_if(files, [this](const MediaResultPtr& file) {
        return !file->GetLocationsManager()->IsLocal() ||
               IsDoNotShowAction(context_.options().GetMediaShowAction(file->GetMime()));
    });
    ChangeList([&] { list_.AddMediaResults(files); });
}

void CanvasMediaList::Remove() {
    if (!entry_) return;
    const Hash hash = entry_->GetHash();
    context_.publisher().pub(topic::remove_media, page_key_, {hash});
    ChangeList([&] { list_.RemoveMediaByHashes({hash}); });
}

void CanvasMediaList::ChangeList(const std::function<void()>& change) {
    const size_t num_files = list_.GetNumFiles();
    std::vector<const Media*> earlier;  // to be compared only, as a removed one is destroyed
    if (entry_) {
        const size_t index = list_.GetMediaIndex(*entry_);
        for (const MediaPtr& media : std::span(list_.GetSortedMedia()).first(index)) earlier.push_back(media.get());
    }
    change();
    if (list_.GetNumFiles() == num_files) return;

    if (entry_ && list_.HasMedia(*entry_)) {
        PublishIndexString();
        PrefetchNeighbours();
        SetDirty();
        return;
    }
    const std::vector<MediaPtr>& left = list_.GetSortedMedia();
    size_t next = 0;  // past what is left of the earlier ones
    for (const Media* media : earlier) next += next < left.size() && left[next].get() == media;
    SetMedia(next < left.size() ? left[next] : GetMediaAfterLast());
    if (list_.HasNoMedia()) tasks_.Post([this] { CloseViewer(); });
}

void CanvasMediaList::PrefetchNeighbours() {
    if (!entry_) return;
    const wxSize canvas = GetClientSize();
    const int scale = std::max(static_cast<int>(std::lround(GetContentScaleFactor())), 1);
    std::vector<ImagePrefetcher::Request> requests;
    std::set<MediaPtr> visited{entry_};
    for (const Walk& walk : PREFETCH_WALKS) {
        MediaPtr entry = entry_;
        for (int step = 1; step <= walk.num_steps; ++step) {
            entry = walk.forward ? list_.GetNext(entry.get()) : list_.GetPrevious(entry.get());
            if (!visited.insert(entry).second) break;
            if (!IsStaticImage(*entry) || !IsZoomableAction(GetShowAction(entry.get()))) continue;
            if (!entry->GetLocationsManager()->IsLocal()) continue;
            wxSize size = CalculateMediaSize(*entry, CalculateZooms(*entry).default_zoom);
            if (size.x > canvas.x || size.y > canvas.y) size = {0, 0};
            requests.push_back({entry->GetDisplayMedia().GetMediaResult(),
                                {size.x * scale, size.y * scale},
                                step * walk.delay_per_step});
        }
    }
    prefetcher_.SetRequests(std::move(requests), entry_->GetHash());
}

CanvasMediaListNavigable::CanvasMediaListNavigable(wxWindow* parent, GUIContext& context, Bytes page_key,
                                                   const MediaList& files, const std::optional<Hash>& first_hash)
    : CanvasMediaList(parent, context, std::move(page_key), files, first_hash) {
    AddReservedShortcuts("media_viewer_browser");
    new FullscreenHoverFrameTopNavigableList(*this);
    SetCommand("remove_file_from_view", [this] { Remove(); });
    SetCommand("view_first", [this] { ShowFirst(); });
    SetCommand("view_last", [this] { ShowLast(); });
    SetCommand("view_previous", [this] { ShowPrevious(); });
    SetCommand("view_next", [this] { ShowNext(); });

    OnCanvasTopic(topic::canvas_delete, [this] { Delete(); });
    OnCanvasTopic(topic::canvas_undelete, [this] { Undelete(); });
    OnCanvasTopic(topic::canvas_show_next, [this] { ShowNext(); });
    OnCanvasTopic(topic::canvas_show_previous, [this] { ShowPrevious(); });
}

}  // namespace tarvel::client

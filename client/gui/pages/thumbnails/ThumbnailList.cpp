#include "client/gui/pages/thumbnails/ThumbnailList.h"

#include <algorithm>

#include "client/core/services/KnownServices.h"
#include "client/core/tag_rules/TagSiblings.h"
#include "client/gui/pages/thumbnails/Thumbnail.h"

namespace tarvel::client {

namespace {

Selectable& AsSelectable(Media& entry) {
    if (entry.IsCollection()) return static_cast<ThumbnailMediaCollection&>(entry);
    return static_cast<ThumbnailMediaSingleton&>(entry);
}

// A file's combined tags are collapsed by the siblings of all services, whereas the tag may come from the list of one
// service. Returns the combined tags that stand for it.
std::set<std::string> GetCombinedNames(const std::string& tag, const KnownServices& services,
                                       const TagSiblings& siblings) {
    std::set<std::string> names = {tag, siblings.CollapseTag(COMBINED_TAG_SERVICE_KEY, tag)};
    for (const KnownService& service : services.GetKnownServices({LOCAL_TAG, TAG_REPOSITORY})) {
        for (const std::string& other : siblings.GetAllSiblings(service.key, tag)) {
            if (siblings.CollapseTag(service.key, other) != tag) continue;
            names.insert(siblings.CollapseTag(COMBINED_TAG_SERVICE_KEY, other));
        }
    }
    return names;
}

}  // namespace

ThumbnailList::ThumbnailList(const KnownServices& services, const MediaListOptions& options,
                             ServiceKey file_service_key, Observer& observer)
    : MediaList(services, options, std::move(file_service_key)), services_(services), observer_(observer) {}

MediaSingletonPtr ThumbnailList::GenerateMediaSingleton(MediaResultPtr media_result) const {
    return std::make_shared<ThumbnailMediaSingleton>(std::move(media_result));
}

std::shared_ptr<MediaCollection> ThumbnailList::GenerateMediaCollection(std::vector<MediaSingletonPtr> members) const {
    return std::make_shared<ThumbnailMediaCollection>(std::move(members));
}

// ---- the selection

bool ThumbnailList::IsSelected(const Media& entry) {
    if (entry.IsCollection()) return static_cast<const ThumbnailMediaCollection&>(entry).IsSelected();
    return static_cast<const ThumbnailMediaSingleton&>(entry).IsSelected();
}

std::vector<MediaPtr> ThumbnailList::GetSelectedMedia() const {
    std::vector<MediaPtr> selected;
    selected.reserve(num_selected_);
    for (const MediaPtr& entry : GetSortedMedia()) {
        if (selected.size() == num_selected_) break;
        if (IsSelected(*entry)) selected.push_back(entry);
    }
    return selected;
}

std::vector<MediaResultPtr> ThumbnailList::GetSelectedFiles(const MediaFilter& filter) const {
    std::vector<MediaResultPtr> files;
    for (const MediaSingletonPtr& file : FlattenMedia(GetSelectedMedia())) {
        if (filter.IsEmpty() || filter.Matches(*file->GetMediaResult())) files.push_back(file->GetMediaResult());
    }
    return files;
}

void ThumbnailList::DeselectSelect(size_t begin, size_t end, const Test& test) {
    std::vector<size_t> changed;
    for (size_t index = begin; index < end; ++index) {
        Media& media = *GetSortedMedia()[index];
        Selectable& entry = AsSelectable(media);
        const bool select = test(media);
        if (select == entry.IsSelected()) continue;
        if (select) {
            entry.Select();
            ++num_selected_;
        } else {
            entry.Deselect();
            --num_selected_;
        }
        changed.push_back(index);
    }
    observer_.OnSelectionChanged(changed);
}

void ThumbnailList::HitMedia(const MediaPtr& entry, bool ctrl, bool shift) {
    if (!entry) {
        if (ctrl || shift) return;
        SelectNone();
        SetFocusedMedia(nullptr);
        return;
    }
    const size_t index = GetMediaIndex(*entry);
    if (ctrl) {
        const bool select = !IsSelected(*entry);
        DeselectSelect(index, index + 1, [select](const Media&) { return select; });
        if (select && !focused_) SetFocusedMedia(entry);
        if (!select && focused_ == entry) SetFocusedMedia(nullptr);
        shift_anchor_ = select ? entry : nullptr;
        return;
    }
    if (shift && shift_anchor_) {
        const size_t anchor = GetMediaIndex(*shift_anchor_);
        DeselectSelect(std::min(index, anchor), std::max(index, anchor) + 1, [](const Media&) { return true; });
    } else if (IsSelected(*entry)) {
        observer_.OnSelectionChanged({});
    } else {
        return SelectOnly(entry);
    }
    shift_anchor_ = entry;
    SetFocusedMedia(entry);
}

void ThumbnailList::SelectOnly(const MediaPtr& entry) {
    DeselectSelect(0, GetSortedMedia().size(), [&](const Media& other) { return &other == entry.get(); });
    shift_anchor_ = entry;
    if (focused_ != entry) SetFocusedMedia(entry);
}

void ThumbnailList::SelectAll() {
    DeselectSelect(0, GetSortedMedia().size(), [](const Media&) { return true; });
}

void ThumbnailList::SelectNone() {
    Select([](const Media&) { return false; });
}

void ThumbnailList::Select(const Test& test) {
    DeselectSelect(0, GetSortedMedia().size(), test);
    if (focused_ && !IsSelected(*focused_)) SetFocusedMedia(nullptr);
    shift_anchor_ = nullptr;
}

void ThumbnailList::SelectByTags(TagMatch match, const std::set<std::string>& tags, const TagSiblings& siblings) {
    std::vector<std::set<std::string>> wanted;
    for (const std::string& tag : tags) wanted.push_back(GetCombinedNames(tag, services_, siblings));
    Select([&](const Media& entry) {
        const TagsManager::Ptr own = entry.GetTagsManager();
        auto has = [&](const std::set<std::string>& names) {
            return std::ranges::any_of(names, [&](const std::string& name) { return own->HasTag(name); });
        };
        return match == TagMatch::AND ? std::ranges::all_of(wanted, has) : std::ranges::any_of(wanted, has);
    });
}

// ---- the focus

MediaSingletonPtr ThumbnailList::GetFocusedFile() const {
    if (focused_ && focused_->IsCollection()) return static_cast<MediaCollection&>(*focused_).GetMembers().front();
    return std::static_pointer_cast<MediaSingleton>(focused_);
}

MediaPtr ThumbnailList::FindBackwards(const Media& start, const std::function<bool(const MediaPtr&)>& test) const {
    for (size_t index = GetMediaIndex(start) + 1; index-- > 0;) {
        if (test(GetSortedMedia()[index])) return GetSortedMedia()[index];
    }
    return nullptr;
}

void ThumbnailList::SetFocusedMedia(MediaPtr entry) {
    next_best_ = nullptr;
    if (!entry && focused_) {
        next_best_ = FindBackwards(*focused_, [](const MediaPtr& other) { return !IsSelected(*other); });
    }
    focused_ = std::move(entry);
    observer_.OnFocusChanged();
}

MediaPtr ThumbnailList::GetMoveTarget(int rows, int columns, int num_columns) const {
    if (HasNoMedia()) return nullptr;
    const MediaPtr& start = focused_ ? focused_ : next_best_;
    if (!focused_ && next_best_ && columns == -1) columns = 0;  // the next best entry lies to the left already
    const auto from = static_cast<int64_t>(start ? GetMediaIndex(*start) : 0);
    const auto last = static_cast<int64_t>(GetSortedMedia().size()) - 1;
    const int64_t to = std::clamp<int64_t>(from + columns + int64_t{num_columns} * rows, 0, last);
    return GetSortedMedia()[static_cast<size_t>(to)];
}

// ---- changes of the list

void ThumbnailList::Recollect(std::optional<MediaCollect> collect) {
    SelectNone();
    next_best_ = nullptr;
    Collect(std::move(collect));
}

void ThumbnailList::Remove(const Test& test) {
    std::set<MediaPtr> gone;
    for (const MediaPtr& entry : GetSortedMedia()) {
        if (test(*entry)) gone.insert(entry);
    }
    if (!gone.empty()) RemoveMediaDirectly(gone);
}

void ThumbnailList::RemoveMediaDirectly(const std::set<MediaPtr>& media) {
    if (media.contains(focused_)) SetFocusedMedia(nullptr);
    if (media.contains(next_best_)) {
        next_best_ = FindBackwards(*next_best_, [&](const MediaPtr& other) { return !media.contains(other); });
    }
    for (const MediaPtr& entry : media) {
        if (!IsSelected(*entry)) continue;
        AsSelectable(*entry).Deselect();
        --num_selected_;
    }
    shift_anchor_ = nullptr;
    MediaList::RemoveMediaDirectly(media);
    observer_.OnMediaRemoved();
}

}  // namespace tarvel::client

#include "client/media/lists/Media.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>

#include "client/core/services/KnownServices.h"
#include "client/core/tag_rules/TagSiblings.h"
#include "client/core/tags/TagSummaryGenerator.h"
#include "client/media/lists/MediaListOptions.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

std::string GetFileLine(const MediaResult& file, const MediaListOptions& options) {
    std::string line = fmt::format("{} {}", ToHumanBytes(file.GetSize()), mime_string_lookup[file.GetMime()]);
    auto add = [&line](std::string_view before, const std::string& fact, std::string_view after) {
        line.append(before).append(fact).append(after);
    };
    const auto [width, height] = file.GetResolution();
    if (width && height) add(" (", ConvertResolutionToPrettyString({*width, *height}), ")");
    if (const auto duration = file.GetDuration()) add(", ", ConvertMillisecondsToPrettyTime(*duration), "");
    if (const auto num_frames = file.GetNumFrames()) add(" (", ToHumanInt(*num_frames), " frames)");
    if (file.HasAudio()) add(", ", options.GetHasAudioLabel(), "");
    if (const auto num_words = file.GetNumWords()) add(" (", ToHumanInt(*num_words), " words)");
    return line;
}

void KeepCommon(std::set<ServiceKey>& common, const std::set<ServiceKey>& service_keys) {
    std::erase_if(common, [&](const ServiceKey& service_key) { return !service_keys.contains(service_key); });
}

LocationsManager::Ptr GetCommonLocations(const std::vector<MediaSingletonPtr>& files) {
    auto common = std::make_shared<LocationsManager>();
    bool first = true;
    for (const MediaSingletonPtr& file : files) {
        auto locations = file->GetLocationsManager();
        if (std::exchange(first, false)) {
            for (const auto& [service_key, timestamp] : locations->current) common->current[service_key] = std::nullopt;
            common->deleted = locations->deleted;
            common->pending = locations->pending;
            common->petitioned = locations->petitioned;
            continue;
        }
        std::erase_if(common->current, [&](const auto& entry) { return !locations->current.contains(entry.first); });
        KeepCommon(common->deleted, locations->deleted);
        KeepCommon(common->pending, locations->pending);
        KeepCommon(common->petitioned, locations->petitioned);
    }
    return common;
}

// None for a collection whose last file was taken out.
RatingsManager::Ptr GetFirstRatings(const std::vector<MediaSingletonPtr>& files) {
    return files.empty() ? std::make_shared<const RatingsManager>() : files.front()->GetRatingsManager();
}

void AddKnown(std::optional<int64_t>& sum, std::optional<int64_t> value) {
    if (value.value_or(0) != 0) sum = sum.value_or(0) + *value;
}

}  // namespace

bool MediaFilter::Matches(const MediaResult& file) const {
    auto locations = file.GetLocationsManager();
    if (has_location && !locations->current.contains(*has_location)) return false;
    if (not_uploaded_to && locations->current.contains(*not_uploaded_to)) return false;
    if (!discriminant) return true;
    switch (*discriminant) {
        case DISCRIMINANT_INBOX:
            return locations->inbox;
        case DISCRIMINANT_ARCHIVE:
            return !locations->inbox;
        case DISCRIMINANT_LOCAL:
            return locations->IsLocal();
        case DISCRIMINANT_NOT_LOCAL:
            return !locations->IsLocal();
        case DISCRIMINANT_DOWNLOADING:
            return locations->IsDownloading();
        case DISCRIMINANT_LOCAL_BUT_NOT_IN_TRASH:
            return locations->IsLocal() && !locations->IsTrashed();
    }
    return true;
}

const Hash& Media::GetHash() const {
    return GetDisplayMedia().GetMediaResult()->GetHash();
}

// ---- one file

std::shared_ptr<MediaSingleton> MediaSingleton::Duplicate() const {
    return std::make_shared<MediaSingleton>(media_result_->Duplicate());
}

std::string MediaSingleton::GetTitleString(const TagSummaryGenerator& generator, const TagSiblings& siblings) const {
    StatusesToTags tags = siblings.CollapseStatusesToTags(COMBINED_TAG_SERVICE_KEY, *GetTagsManager()->GetCombined());
    return generator.GenerateSummary(Union(tags[CONTENT_STATUS_CURRENT], tags[CONTENT_STATUS_PENDING]));
}

std::vector<Hash> MediaSingleton::GetHashes(const MediaFilter& filter) const {
    if (filter.IsEmpty() || filter.Matches(*media_result_)) return {media_result_->GetHash()};
    return {};
}

std::pair<int, int> MediaSingleton::GetResolution() const {
    auto [width, height] = media_result_->GetResolution();
    return width ? std::pair(*width, height.value_or(0)) : std::pair(0, 0);
}

bool MediaSingleton::HasDuration() const {
    return GetDuration().value_or(0) != 0 && GetNumFrames().value_or(0) != 0;
}

std::vector<std::string> MediaSingleton::GetPrettyInfoLines(const KnownServices& services,
                                                            const MediaListOptions& options) const {
    std::vector<std::string> lines = {GetFileLine(*media_result_, options)};
    auto locations = GetLocationsManager();
    auto time_since = [&](const ServiceKey& service_key) {
        return TimestampToPrettyTimeDelta(locations->GetTimestamp(service_key));
    };
    if (locations->IsLocal()) lines.push_back(fmt::format("imported {}", time_since(COMBINED_LOCAL_FILE_SERVICE_KEY)));
    if (locations->IsTrashed()) lines.push_back(fmt::format("trashed {}", time_since(TRASH_SERVICE_KEY)));
    if (locations->deleted.contains(COMBINED_LOCAL_FILE_SERVICE_KEY)) {
        lines.push_back("was once previously in this client");
    }
    if (locations->file_modified_timestamp) {
        lines.push_back(
            fmt::format("file modified: {}", TimestampToPrettyTimeDelta(locations->file_modified_timestamp)));
    }
    for (const ServiceKey& service_key : locations->GetCurrentRemote()) {
        auto service = services.FindKnownService(service_key);
        if (!service) continue;
        lines.push_back(fmt::format("{} to {} {}", service->type == IPFS ? "pinned" : "uploaded", service->name,
                                    time_since(service_key)));
    }
    return lines;
}

void MediaSingleton::RefreshFileInfo(const Records& records) {
    if (auto found = records.find(GetHash()); found != records.end()) media_result_ = found->second;
}

// ---- several files

MediaCollection::MediaCollection(std::vector<MediaSingletonPtr> members) : members_(std::move(members)) {
    Recalculate();
}

std::vector<TagsManager::Ptr> MediaCollection::GetSingletonsTagsManagers() const {
    std::vector<TagsManager::Ptr> managers;
    for (const MediaSingletonPtr& member : members_) managers.push_back(member->GetTagsManager());
    return managers;
}

void MediaCollection::Reorder(std::vector<MediaSingletonPtr> members) {
    members_ = std::move(members);
    ratings_ = GetFirstRatings(members_);
}

void MediaCollection::RemoveHashes(const std::unordered_set<Hash>& hashes) {
    std::erase_if(members_, [&hashes](const MediaSingletonPtr& member) { return hashes.contains(member->GetHash()); });
    Recalculate();
}

void MediaCollection::Recalculate() {
    size_ = 0;
    size_definite_ = true;
    duration_ = num_frames_ = num_words_ = std::nullopt;
    num_inbox_ = 0;
    has_audio_ = false;
    tags_ = nullptr;
    auto viewing_stats = std::make_shared<FileViewingStats>();
    for (const MediaSingletonPtr& member : members_) {
        size_ += member->GetSize();
        size_definite_ &= member->IsSizeDefinite();
        AddKnown(duration_, member->GetDuration());
        AddKnown(num_frames_, member->GetNumFrames());
        AddKnown(num_words_, member->GetNumWords());
        num_inbox_ += member->GetNumInbox();
        has_audio_ |= member->HasAudio();
        auto stats = member->GetFileViewingStats();
        viewing_stats->preview_views += stats->preview_views;
        viewing_stats->preview_viewtime += stats->preview_viewtime;
        viewing_stats->media_views += stats->media_views;
        viewing_stats->media_viewtime += stats->media_viewtime;
    }
    viewing_stats_ = std::move(viewing_stats);
    locations_ = GetCommonLocations(members_);
    ratings_ = GetFirstRatings(members_);
}

TagsManager::Ptr MediaCollection::GetTagsManager() const {
    if (!tags_) tags_ = TagsManager::Merge(GetSingletonsTagsManagers());
    return tags_;
}

std::vector<Hash> MediaCollection::GetHashes(const MediaFilter& filter) const {
    std::vector<Hash> hashes;
    for (const MediaSingletonPtr& member : members_) {
        if (filter.IsEmpty() || filter.Matches(*member->GetMediaResult())) hashes.push_back(member->GetHash());
    }
    return hashes;
}

bool MediaCollection::HasImages() const {
    return std::any_of(members_.begin(), members_.end(),
                       [](const MediaSingletonPtr& member) { return member->HasImages(); });
}

std::vector<std::string> MediaCollection::GetPrettyInfoLines(const KnownServices&, const MediaListOptions&) const {
    return {fmt::format("{} {} ({})", ToHumanBytes(size_), mime_string_lookup[GetMime()],
                        ToHumanCount(std::ssize(members_), "file"))};
}

void MediaCollection::RefreshFileInfo(const Records& records) {
    for (const MediaSingletonPtr& member : members_) member->RefreshFileInfo(records);
    Recalculate();
}

std::vector<MediaSingletonPtr> FlattenMedia(const std::vector<MediaPtr>& media) {
    std::vector<MediaSingletonPtr> files;
    files.reserve(media.size());
    for (const MediaPtr& item : media) {
        if (item->IsCollection()) {
            const auto& members = static_cast<const MediaCollection&>(*item).GetMembers();
            files.insert(files.end(), members.begin(), members.end());
        } else {
            files.push_back(std::static_pointer_cast<MediaSingleton>(item));
        }
    }
    return files;
}

}  // namespace tarvel::client

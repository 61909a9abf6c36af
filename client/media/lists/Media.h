#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "client/media/results/MediaResult.h"

namespace tarvel::client {

class KnownServices;
class MediaListOptions;
class MediaSingleton;
class TagSiblings;
struct TagSummaryGenerator;

// Which files of a selection an operation takes. Each test counts only when it is given.
struct MediaFilter {
    std::optional<ServiceKey> has_location;
    std::optional<Discriminant> discriminant;
    std::optional<ServiceKey> not_uploaded_to;

    bool IsEmpty() const { return !has_location && !discriminant && !not_uploaded_to; }
    bool Matches(const MediaResult& file) const;
};

// What a page shows as one item: a file or a collection of files. Two items are the same only when they are the same
// object, even when they show the same file. They belong to the GUI thread.
class Media {
public:
    Media() = default;
    Media(const Media&) = delete;
    Media& operator=(const Media&) = delete;
    virtual ~Media() = default;

    virtual bool IsCollection() const = 0;
    virtual const MediaSingleton& GetDisplayMedia() const = 0;  // the file that stands for it
    const Hash& GetHash() const;
    // Returns the hashes in display order.
    virtual std::vector<Hash> GetHashes(const MediaFilter& filter = {}) const = 0;

    virtual Mime GetMime() const = 0;
    virtual int64_t GetSize() const = 0;  // files of unknown size count nothing
    virtual bool IsSizeDefinite() const = 0;
    virtual std::pair<int, int> GetResolution() const = 0;  // (0, 0) when unknown
    virtual std::optional<int64_t> GetDuration() const = 0;
    virtual std::optional<int64_t> GetNumFrames() const = 0;
    virtual std::optional<int64_t> GetNumWords() const = 0;
    virtual size_t GetNumFiles() const = 0;
    virtual size_t GetNumInbox() const = 0;
    std::optional<int64_t> GetTimestamp(const ServiceKey& service_key) const {
        return GetLocationsManager()->GetTimestamp(service_key);
    }

    virtual TagsManager::Ptr GetTagsManager() const = 0;
    virtual LocationsManager::Ptr GetLocationsManager() const = 0;
    virtual RatingsManager::Ptr GetRatingsManager() const = 0;
    virtual FileViewingStats::Ptr GetFileViewingStats() const = 0;

    bool HasInbox() const { return GetNumInbox() > 0; }
    bool HasArchive() const { return GetNumInbox() < GetNumFiles(); }
    virtual bool HasAudio() const = 0;
    virtual bool HasDuration() const = 0;
    virtual bool HasImages() const = 0;
    bool IsImage() const { return !IsCollection() && HasImages(); }

    // Returns the lines that the viewer shows about the file.
    virtual std::vector<std::string> GetPrettyInfoLines(const KnownServices& services,
                                                        const MediaListOptions& options) const = 0;

    // RefreshFileInfo replaces the media results of this item's files by the newly read ones in this map.
    using Records = std::unordered_map<Hash, MediaResultPtr>;
    virtual void RefreshFileInfo(const Records& records) = 0;
};

using MediaPtr = std::shared_ptr<Media>;
using MediaSingletonPtr = std::shared_ptr<MediaSingleton>;

// One file. Its record is shared with everybody who looks at the file.
class MediaSingleton : public Media {
public:
    explicit MediaSingleton(MediaResultPtr media_result) : media_result_(std::move(media_result)) {}

    const MediaResultPtr& GetMediaResult() const { return media_result_; }
    std::shared_ptr<MediaSingleton> Duplicate() const;  // over a record of its own
    bool IsStaticImage() const { return media_result_->IsStaticImage(); }

    // The generator's summary of the file's tags, each as its ideal sibling.
    std::string GetTitleString(const TagSummaryGenerator& generator, const TagSiblings& siblings) const;

    bool IsCollection() const override { return false; }
    const MediaSingleton& GetDisplayMedia() const override { return *this; }
    std::vector<Hash> GetHashes(const MediaFilter& filter = {}) const override;
    Mime GetMime() const override { return media_result_->GetMime(); }
    int64_t GetSize() const override { return media_result_->GetSize().value_or(0); }
    bool IsSizeDefinite() const override { return media_result_->GetSize().has_value(); }
    std::pair<int, int> GetResolution() const override;
    std::optional<int64_t> GetDuration() const override { return media_result_->GetDuration(); }
    std::optional<int64_t> GetNumFrames() const override { return media_result_->GetNumFrames(); }
    std::optional<int64_t> GetNumWords() const override { return media_result_->GetNumWords(); }
    size_t GetNumFiles() const override { return 1; }
    size_t GetNumInbox() const override { return media_result_->GetInbox() ? 1 : 0; }
    TagsManager::Ptr GetTagsManager() const override { return media_result_->GetTagsManager(); }
    LocationsManager::Ptr GetLocationsManager() const override { return media_result_->GetLocationsManager(); }
    RatingsManager::Ptr GetRatingsManager() const override { return media_result_->GetRatingsManager(); }
    FileViewingStats::Ptr GetFileViewingStats() const override { return media_result_->GetFileViewingStats(); }
    bool HasAudio() const override { return media_result_->HasAudio(); }
    bool HasDuration() const override;
    bool HasImages() const override { return Contains(IMAGES, GetMime()) && !HasDuration(); }
    std::vector<std::string> GetPrettyInfoLines(const KnownServices& services,
                                                const MediaListOptions& options) const override;
    void RefreshFileInfo(const Records& records) override;

private:
    MediaResultPtr media_result_;
};

// Several files that a list shows as one. Sizes, views and the like are summed, tags united; a service has the
// collection when it has every file. A list owns it, and tells it when its files have changed.
class MediaCollection : public Media {
public:
    explicit MediaCollection(std::vector<MediaSingletonPtr> members);

    const std::vector<MediaSingletonPtr>& GetMembers() const { return members_; }
    std::vector<TagsManager::Ptr> GetSingletonsTagsManagers() const;
    void Reorder(std::vector<MediaSingletonPtr> members);  // the same ones
    void RemoveHashes(const std::unordered_set<Hash>& hashes);
    void Recalculate();

    bool IsCollection() const override { return true; }
    const MediaSingleton& GetDisplayMedia() const override { return *members_.front(); }
    std::vector<Hash> GetHashes(const MediaFilter& filter = {}) const override;
    Mime GetMime() const override { return APPLICATION_TARVEL_CLIENT_COLLECTION; }
    int64_t GetSize() const override { return size_; }
    bool IsSizeDefinite() const override { return size_definite_; }
    std::pair<int, int> GetResolution() const override { return {0, 0}; }
    std::optional<int64_t> GetDuration() const override { return duration_; }
    std::optional<int64_t> GetNumFrames() const override { return num_frames_; }
    std::optional<int64_t> GetNumWords() const override { return num_words_; }
    size_t GetNumFiles() const override { return members_.size(); }
    size_t GetNumInbox() const override { return num_inbox_; }
    TagsManager::Ptr GetTagsManager() const override;
    LocationsManager::Ptr GetLocationsManager() const override { return locations_; }
    RatingsManager::Ptr GetRatingsManager() const override { return ratings_; }
    FileViewingStats::Ptr GetFileViewingStats() const override { return viewing_stats_; }
    bool HasAudio() const override { return has_audio_; }
    bool HasDuration() const override { return duration_.has_value(); }
    bool HasImages() const override;
    std::vector<std::string> GetPrettyInfoLines(const KnownServices& services,
                                                const MediaListOptions& options) const override;
    void RefreshFileInfo(const Records& records) override;

private:
    std::vector<MediaSingletonPtr> members_;

    int64_t size_ = 0;
    bool size_definite_ = true;
    std::optional<int64_t> duration_, num_frames_, num_words_;  // sums of those that are known and not 0
    size_t num_inbox_ = 0;
    bool has_audio_ = false;
    mutable TagsManager::Ptr tags_;  // merged when first asked for
    LocationsManager::Ptr locations_;
    RatingsManager::Ptr ratings_;
    FileViewingStats::Ptr viewing_stats_;
};

// The files themselves: every collection is replaced by its members.
std::vector<MediaSingletonPtr> FlattenMedia(const std::vector<MediaPtr>& media);

}  // namespace tarvel::client

#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "client/core/Topics.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/media/lists/Media.h"
#include "client/media/lists/MediaByHash.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

// Returns whether files that are deleted from a service leave the lists of the file service, which may be the same one.
bool DeletedFilesLeaveView(const KnownServices& services, const MediaListOptions& options,
                           const ServiceKey& file_service_key, const ServiceKey& deleted_from);

// What a page shows: files of one file service in an order, some of them perhaps collected into one item. It belongs to
// the GUI thread, or to a test's.
//
// Each hash is in it once. Its order holds after Sort; AddMedia appends, and Collect leaves any order, so that the
// owner sorts when all is done.
class MediaList {
public:
    struct ResultsQuery {
        MediaFilter filter;
        const std::set<const Media*>* selected = nullptr;  // only these items
        std::optional<ServiceKey> unrated;                 // only files without a rating on this service
        bool for_media_viewer = false;                     // only files that the viewer shows
    };

    MediaList(const KnownServices& services, const MediaListOptions& options, ServiceKey file_service_key);
    // The files of another list that the query takes, in its order. Both lists have the same items, unless the other
    // one is collected, and share what they know of them. So this takes little time, as does a copy.
    MediaList(const MediaList& other, ServiceKey file_service_key, const ResultsQuery& query);
    MediaList(const MediaList&) = default;
    MediaList& operator=(const MediaList&) = delete;
    virtual ~MediaList() = default;

    const ServiceKey& GetFileServiceKey() const { return file_service_key_; }

    // Both skip hashes that are there already, and return the new files.
    std::vector<MediaSingletonPtr> AddMediaResults(const std::vector<MediaResultPtr>& media_results);
    std::vector<MediaSingletonPtr> AddMedia(const std::vector<MediaPtr>& media);
    void RemoveMediaByHashes(const std::unordered_set<Hash>& hashes);

    // These use the current settings, or store and use the given ones.
    void Collect(std::optional<MediaCollect> collect = std::nullopt);
    void Sort(std::optional<MediaSort> sort = std::nullopt);
    const MediaCollect& GetCollect() const { return collect_; }

    // ---- what is in it

    const std::vector<MediaPtr>& GetSortedMedia() const { return media_; }
    std::vector<MediaSingletonPtr> GetFlatMedia() const { return FlattenMedia(media_); }
    std::vector<Hash> GetHashes(const MediaFilter& filter = {}) const;
    // The items that show any of these files: for a collected file, its collection.
    std::set<MediaPtr> GetMedia(const std::unordered_set<Hash>& hashes) const;
    std::set<MediaPtr> GetMediaChangedBy(const ContentUpdate& update) const;

    std::vector<MediaResultPtr> GenerateMediaResults(const ResultsQuery& query) const;
    std::vector<MediaResultPtr> GenerateMediaResults() const { return GenerateMediaResults(ResultsQuery()); }

    size_t GetNumFiles() const { return hashes_to_media_.GetSize(); }
    size_t GetNumInbox() const;
    size_t GetNumArchive() const { return GetNumFiles() - GetNumInbox(); }
    bool HasNoMedia() const { return media_.empty(); }
    bool HasMedia(const Media& media) const;  // also within a collection
    bool HasAnyOfTheseHashes(const std::unordered_set<Hash>& hashes) const;

    // ---- going through it. Next and previous go round.

    MediaPtr GetFirst() const { return media_.empty() ? nullptr : media_.front(); }
    MediaPtr GetLast() const { return media_.empty() ? nullptr : media_.back(); }
    MediaPtr GetNext(const Media* media) const { return GetNeighbour(media, 1); }
    MediaPtr GetPrevious(const Media* media) const { return GetNeighbour(media, media_.size() - 1); }
    size_t GetMediaIndex(const Media& media) const;  // throws DataMissing when it is not there

    JsonValue GetAPIInfoDict(bool simple) const;

    // ---- changes elsewhere

    // Removes the files that no longer belong in this list. The media results have been updated already.
    virtual void ProcessContentUpdates(const ContentUpdatesPtr& updates);
    virtual void ProcessServiceUpdates(const ServiceUpdatesPtr& updates);
    // Call it when any of the media results may have changed.
    void RecalculateCollections();

protected:
    // A page overrides these factories to create its own item classes.
    virtual MediaSingletonPtr GenerateMediaSingleton(MediaResultPtr media_result) const;
    virtual std::shared_ptr<MediaCollection> GenerateMediaCollection(std::vector<MediaSingletonPtr> members) const;
    // All removals of items end here. Those that are not in the list are skipped.
    virtual void RemoveMediaDirectly(const std::set<MediaPtr>& media);

private:
    void Append(const MediaPtr& media);
    std::function<bool(const MediaResult&)> MakeTest(const ResultsQuery& query) const;  // but for the selection
    MediaPtr GetNeighbour(const Media* media, size_t distance) const;
    template <class Act>
    void ForEachCollection(const Act& act) const;

    const KnownServices& services_;
    const MediaListOptions& options_;
    const ServiceKey file_service_key_;
    MediaSort sort_;
    MediaCollect collect_;
    std::vector<MediaPtr> media_;
    MediaByHash hashes_to_media_;  // to the collection of a collected file
    // Null: to be made when next needed. A list that shares it with another one does not change it.
    mutable std::shared_ptr<std::unordered_map<const Media*, size_t>> media_to_index_;
};

// A list that follows the changes by itself: call Listen once a shared_ptr holds it.
class ListeningMediaList : public MediaList, public std::enable_shared_from_this<ListeningMediaList> {
public:
    using MediaList::MediaList;
    void Listen(Publisher& publisher);
};

}  // namespace tarvel::client

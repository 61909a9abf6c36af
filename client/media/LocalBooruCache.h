#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/media/results/MediaResult.h"
#include "foundation/base/Mutex.h"

namespace tarvel {
class Publisher;
class SerialQueue;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

class ServicesManager;

// The shares that the local booru shows to others, and whether they may see them. Owned by the controller. The threads
// that answer requests call it; a share is read from the database when it is first asked for.
class LocalBooruCache : public std::enable_shared_from_this<LocalBooruCache> {
public:
    // All of these must outlive this object.
    LocalBooruCache(Publisher& publisher, TarvelDB& db, const ServicesManager& services)
        : publisher_(publisher), db_(db), services_(services) {}

    // Reads which shares there are, and follows their changes; with a queue, without holding up other topics.
    void Start(SerialQueue* queue = nullptr);
    void RefreshShares();

    // Both throw NotFoundException for what is not shared, and InsufficientCredentialsException when the share has
    // expired or the booru has used up its traffic.
    void CheckShareAuthorised(const Bytes& share_key);
    void CheckFileAuthorised(const Bytes& share_key, const Hash& hash);

    struct Share {
        std::string name;
        std::string text;
        std::optional<int64_t> timeout;  // when it expires
        std::vector<MediaResultPtr> media_results;
        std::map<Hash, MediaResultPtr> hashes_to_media_results;
    };
    using SharePtr = std::shared_ptr<const Share>;

    SharePtr GetGalleryInfo(const Bytes& share_key);  // after the check of the share

    struct Page {
        SharePtr share;
        MediaResultPtr media_result;
    };
    Page GetPageInfo(const Bytes& share_key, const Hash& hash);  // after the check of the file

    // Without the checks. Throws NotFoundException for what is not shared.
    MediaResultPtr GetMediaResult(const Bytes& share_key, const Hash& hash);

private:
    SharePtr GetShare(const Bytes& share_key);
    SharePtr Load(const Bytes& share_key);

    Publisher& publisher_;
    TarvelDB& db_;
    const ServicesManager& services_;

    Mutex lock_;                                          // not held while the database is read
    std::map<Bytes, SharePtr> shares_ GUARDED_BY(lock_);  // empty: not read yet
    uint64_t refreshes_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client

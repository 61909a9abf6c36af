#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "client/core/Ids.h"
#include "client/core/Topics.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/Mutex.h"

namespace tarvel {
class Publisher;
class TarvelDB;
class Workers;
}  // namespace tarvel

namespace tarvel::client {

// The records of all files that somebody holds right now, so that everybody who looks at a file shares one record. It
// keeps none alive itself. What the database publishes of changes is applied here, once for all.
//
// Owned by the database, whose thread adds the records; the other calls come from the publisher and from a worker.
class MediaResultCache : public std::enable_shared_from_this<MediaResultCache> {
public:
    // Only the first call has an effect. The publisher and workers must outlive their last message and call; the
    // database must live until Disconnect.
    void Connect(TarvelDB& db, Publisher& publisher, Workers& workers);
    // Call it after the database has stopped. It waits for a running refresh.
    void Disconnect();

    void AddMediaResults(const std::vector<MediaResultPtr>& media_results);
    void DropMediaResult(HashId hash_id);  // the next who asks for it gets a new one

    // Returns the cached media results and the ids of the missing ones, both in request order.
    std::pair<std::vector<MediaResultPtr>, std::vector<HashId>> GetMediaResultsAndMissing(
        const std::vector<HashId>& hash_ids);

    void ProcessContentUpdates(const ContentUpdatesPtr& updates);
    void ProcessServiceUpdates(const ServiceUpdatesPtr& updates);
    // Reads the tags of all records anew, on a worker.
    void NewForceRefreshTags();

    size_t GetSize();  // with those that nobody holds any more, until they are cleaned out

private:
    void RefreshTags();
    std::vector<MediaResultPtr> GetAll() REQUIRES(lock_);
    void ClearOutDead() REQUIRES(lock_);

    std::atomic<bool> was_connected_ = false;
    Publisher* publisher_ = nullptr;  // both since Connect
    Workers* workers_ = nullptr;

    // This lock is held during database reads, so the database's thread must never take it.
    Mutex db_lock_;
    TarvelDB* db_ GUARDED_BY(db_lock_) = nullptr;

    Mutex lock_;
    std::unordered_map<HashId, std::weak_ptr<MediaResult>> media_results_ GUARDED_BY(lock_);
    std::unordered_map<Hash, HashId> hash_ids_ GUARDED_BY(lock_);
    size_t next_cleaning_ GUARDED_BY(lock_) = 1024;  // at this size
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <map>

#include "foundation/base/Mutex.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel {
class Publisher;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

class ClientOptions;

// Gathers how often and how long files are looked at, and writes it to the database now and then. Views show it at
// once. Owned by the controller, which calls Flush every minute and at the end. Any thread may call it.
class FileViewingStatsManager {
public:
    enum class ViewType {
        PREVIEW,
        MEDIA,
        MEDIA_DUPLICATES_FILTER,
    };

    // All of these must outlive this object.
    FileViewingStatsManager(Publisher& publisher, TarvelDB& db, const ClientOptions& options)
        : publisher_(publisher), db_(db), options_(options) {}

    // Records a view. Views below the minimum time are ignored, and long ones are capped.
    void FinishViewing(ViewType view_type, const Hash& hash, int64_t seconds);

    // Searches that ask for views call this first. Waits for the database when there is something to write. When that
    // fails it throws, and the views wait for the next call; a search can go on without them.
    void Flush();

private:
    void AddPending(const ViewingStatsRow& row);

    Publisher& publisher_;
    TarvelDB& db_;
    const ClientOptions& options_;

    Mutex lock_;
    std::map<Hash, ViewingStatsRow> pending_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "foundation/base/ContentUpdate.h"
#include "foundation/base/Mutex.h"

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

    // The publisher and the database must outlive this object.
    FileViewingStatsManager(Publisher& publisher, TarvelDB& db) : publisher_(publisher), db_(db) {}

    void ApplyOptions(const ClientOptions& options);  // once they are read, and at each change

    // A file was shown for so long. Short views do not count, and of long ones only a part does.
    void FinishViewing(ViewType view_type, const Hash& hash, int64_t seconds);

    // Searches that ask for views call this first.
    void Flush();

private:
    struct Limits {
        std::optional<int64_t> min_time;
        std::optional<int64_t> max_time;
    };
    struct Settings {
        bool active = false;
        bool active_on_duplicates_filter = false;
        Limits preview;
        Limits media;
    };

    Publisher& publisher_;
    TarvelDB& db_;

    Mutex lock_;
    Settings settings_ GUARDED_BY(lock_);
    std::map<Hash, ViewingStatsRow> pending_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

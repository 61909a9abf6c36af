#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/controller/sessions/GUISession.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class Publisher;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

// The GUI sessions in the database. Thread-safe. Only GetCatalogue and PrepareSave return without waiting for the
// database, so the GUI thread calls nothing else. Must be owned by a shared_ptr.
class SessionStore : public std::enable_shared_from_this<SessionStore> {
public:
    struct Catalogue {
        std::set<std::string> names;
        std::map<std::string, std::vector<int64_t>> backup_timestamps;
    };

    SessionStore(TarvelDB& db, Publisher& publisher) : db_(db), publisher_(publisher) {}

    // As of the last RefreshCatalogue, save or deletion. Each of these publishes notify_new_sessions.
    std::shared_ptr<const Catalogue> GetCatalogue() const { return catalogue_.Load(); }
    void RefreshCatalogue();

    PageTuples Load(const std::string& name, std::optional<int64_t> backup_timestamp = std::nullopt);
    void Delete(const std::string& name);

    // Returns the work that stores the session, for a worker to run. It does nothing if a save that was prepared later
    // has stored that name already, or if "last session" or "exit session" is unchanged: equal copies would push the
    // user's older pages out of the backups.
    [[nodiscard]] std::function<void()> PrepareSave(std::string name, std::shared_ptr<const PageTuples> page_tuples);

private:
    void Save(const GUISession& session, uint64_t serial);
    const Bytes& GetStoredDigest(const std::string& name) REQUIRES(save_lock_);

    TarvelDB& db_;
    Publisher& publisher_;
    Snapshot<Catalogue> catalogue_{std::make_shared<Catalogue>()};
    std::atomic<uint64_t> last_serial_{0};

    // Both are held while the database is waited for; neither the GUI thread nor the database's takes them.
    Mutex catalogue_lock_;
    Mutex save_lock_;
    std::map<std::string, uint64_t> stored_serials_ GUARDED_BY(save_lock_);
    std::map<std::string, Bytes> stored_digests_ GUARDED_BY(save_lock_);
};

}  // namespace tarvel::client

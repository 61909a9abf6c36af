#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "foundation/base/Globals.h"
#include "foundation/base/Mutex.h"
#include "server/db/DatabaseActions.h"

namespace tarvel {
class Publisher;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::server {

// Finds the account of a request by its session key or its access key. There is one object for each account in use, so
// that all requests of an account check and charge the same one; the controller saves the dirty ones. Sessions are
// stored, and outlive a restart.
//
// Owned by the controller. Any thread but the database's may call it. Start and the refreshing operations take the lock
// of dirty objects. Requests with a known session never wait for the database.
class TarvelSessionManagerServer : public std::enable_shared_from_this<TarvelSessionManagerServer> {
public:
    static constexpr int64_t SESSION_LIFETIME = 30 * 86400;

    explicit TarvelSessionManagerServer(TarvelDB& db) : db_(db) {}

    // Loads all stored sessions, and from then on keeps up with changed account types.
    void Start(Publisher& publisher);

    // Logs in. Gives the new session's key and when it expires. Throws InsufficientCredentialsException for an unknown
    // access key.
    std::pair<Bytes, int64_t> AddSession(const ServiceKey& service_key, const Bytes& access_key);

    // Throws SessionException for an unknown or expired session.
    AccountPtr GetAccount(const ServiceKey& service_key, const Bytes& session_key);

    // For callers without a session. Throws InsufficientCredentialsException for an unknown access key.
    AccountPtr GetAccountFromAccessKey(const ServiceKey& service_key, const Bytes& access_key);

    // Accounts with changes to be saved, by service.
    std::map<ServiceKey, std::vector<AccountPtr>> GetDirtyAccounts() const;

    // Loads the accounts of a service anew; what they have used so far is saved first. RefreshAllAccounts also loads
    // the sessions, and without a service key those of all services.
    void RefreshAccounts(const ServiceKey& service_key);
    void RefreshAllAccounts(std::optional<ServiceKey> service_key = std::nullopt);

    // Forgets the accounts and sessions of all other services.
    void KeepOnlyServices(const std::set<ServiceKey>& service_keys);

private:
    struct Session {
        Bytes account_key;
        int64_t expires;
    };
    struct ServiceAccounts {
        std::unordered_map<Bytes, Session> sessions;
        std::unordered_map<Bytes, AccountPtr> accounts;
    };

    AccountPtr FindAccount(const ServiceKey& service_key, const Bytes& access_key) REQUIRES_SHARED(loading_);
    void SaveDirtyAccounts(const std::optional<ServiceKey>& service_key) REQUIRES(TG::dirty_object_lock);

    TarvelDB& db_;

    // Shared while an account that is not here yet is loaded, taken alone while many are loaded anew: nothing loaded
    // before a change is remembered after it. After the lock of dirty objects, before lock_; held across calls of the
    // database.
    SharedMutex loading_;

    mutable Mutex lock_;
    std::unordered_map<ServiceKey, ServiceAccounts> service_keys_to_accounts_ GUARDED_BY(lock_);
};

}  // namespace tarvel::server

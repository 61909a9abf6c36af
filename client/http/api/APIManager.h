#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "client/core/stored/StoredManager.h"
#include "client/http/api/APIPermissions.h"
#include "foundation/base/Mutex.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

// The access keys of the client API and what each may do, and the short-lived session keys that programs may show
// instead. Sessions end with the client. Owned by the controller; any thread may call it.
class APIManager : public Serialisable<APIManager, SERIALISABLE_TYPE_CLIENT_API_MANAGER, 1, StoredManager>,
                   public std::enable_shared_from_this<APIManager> {
public:
    using PermissionsPtr = std::shared_ptr<APIPermissions>;

    static constexpr int64_t SESSION_EXPIRY = 24 * 3600;  // seconds since a session was last used

    void Start(Publisher& publisher);  // follows the pulse of memory maintenance

    void AddAccess(const PermissionsPtr& permissions);  // in place of one with the same access key
    void OverwriteAccess(const PermissionsPtr& permissions) { AddAccess(permissions); }
    void DeleteAccess(const std::vector<Bytes>& access_keys);
    void SetPermissions(const std::vector<PermissionsPtr>& permissions);  // the complete list

    std::vector<PermissionsPtr> GetAllPermissions() const;
    PermissionsPtr GetPermissions(const Bytes& access_key) const;  // throws DataMissing

    Bytes GenerateSessionKey(const Bytes& access_key);
    // Throws DataMissing for an unknown session, and SessionException for one that has just expired.
    Bytes GetAccessKey(const Bytes& session_key);

    void MaintainMemory();  // forgets what has expired

    JsonValue GetSerialisableTuple() const override;

protected:
    JsonValue GetSerialisableInfo() const override REQUIRES(lock_);
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    void Replace(const std::vector<PermissionsPtr>& permissions) REQUIRES(lock_);

    struct Session {
        Bytes access_key;
        int64_t expires;
    };

    mutable Mutex lock_;  // taken before the lock of any APIPermissions
    std::map<Bytes, PermissionsPtr> access_keys_to_permissions_ GUARDED_BY(lock_);
    std::map<Bytes, Session> session_keys_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

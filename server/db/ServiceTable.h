#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "foundation/network/repository/ServerServiceRepository.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::server {

// The server's services as they are stored. Owned by the database and used on its thread.
//
// A repository's index of updates is stored by the same job that makes an update, so that no client can ever hold an
// update that the server does not know after a crash. The live service learns of it a moment later, and must not
// overwrite the stored index meanwhile.
class ServiceTable {
public:
    explicit ServiceTable(Sqlite& db) : db_(db) {}

    void CreateTable();

    std::optional<int64_t> FindServiceId(const ServiceKey& service_key);
    int64_t GetServiceId(const ServiceKey& service_key);  // throws DataMissing when there is none

    std::vector<ServerServicePtr> GetServices(const std::vector<ServiceType>& service_types);  // none: all
    std::vector<std::pair<int64_t, ServerServicePtr>> GetServicesWithIds();
    ServerServicePtr GetService(int64_t service_id);

    int64_t Add(const ServerService& service);
    // Stores the service and marks it clean.
    void Save(int64_t service_id, ServerService& service);
    void Delete(int64_t service_id);

    // These apply to repositories only.
    void AppendUpdate(int64_t service_id, std::vector<Hash> update_hashes, int64_t begin, int64_t end);
    int64_t GetLastUpdateEnd(int64_t service_id);  // of the newest period that was frozen

    void ForgetCached() { last_update_ends_.clear(); }  // after a rollback

private:
    std::shared_ptr<SerialisableDictionary> GetDictionary(int64_t service_id);

    Sqlite& db_;
    std::map<int64_t, int64_t> last_update_ends_;  // by service id, of those asked for
};

bool IsRepository(const ServerService& service);

}  // namespace tarvel::server

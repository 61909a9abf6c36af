#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "client/db/services/ServiceTables.h"

namespace tarvel::client {

// Counts the files, tags, mappings, bytes, … of each service. Most counts are cached in "service_info" from the first
// request on. Owned by the database and used on its thread.
class ServiceCounters {
public:
    using Counts = std::map<ServiceInfo, int64_t>;

    ServiceCounters(Sqlite& db, AfterJob& after_job, ServiceTables& services)
        : db_(db), after_job_(after_job), services_(services) {}

    void ServeActions(ActionHandlers& actions);

    Counts GetAll(const ServiceKey& service_key);  // the counts that windows show for a service of this type
    Counts Get(ServiceId service_id, const std::vector<ServiceInfo>& types);

    // Code that changes a counted quantity must call this. A count that is not cached is left alone and computed on
    // demand.
    void Add(ServiceId service_id, ServiceInfo type, int64_t change);
    // Counts files as added to the service (sign 1) or removed (-1). Call it before they leave the inbox.
    void AddFiles(ServiceId file_service_id, const std::vector<HashId>& hash_ids, int sign);
    void Forget(ServiceId service_id, ServiceInfo type);  // the count is computed anew on demand
    void ForgetService(ServiceId service_id);
    void ForgetAll();

private:
    int64_t Count(ServiceId service_id, ServiceType service_type, ServiceInfo type);
    int64_t CountTagService(ServiceId service_id, ServiceInfo type);
    int64_t CountFileService(ServiceId service_id, ServiceInfo type);

    Sqlite& db_;
    AfterJob& after_job_;
    ServiceTables& services_;
};

}  // namespace tarvel::client

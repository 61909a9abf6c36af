#pragma once

#include <map>
#include <vector>

#include "client/db/common/MasterDefinitions.h"
#include "client/db/files/MediaResults.h"
#include "client/db/services/ServiceCounters.h"
#include "client/db/services/ServiceTables.h"
#include "client/db/tags/Mappings.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "foundation/runtime/database/AfterJob.h"

namespace tarvel::client {

// What waits for its upload to a service: mappings, files, tag siblings and parents, and petitions to delete any of
// them. Owned by the database and used on its thread.
class PendingContent {
public:
    PendingContent(Sqlite& db, AfterJob& after_job, MasterDefinitions& definitions, ServiceTables& services,
                   ServiceCounters& counters, Mappings& mappings, MediaResults& media_results)
        : db_(db),
          after_job_(after_job),
          definitions_(definitions),
          services_(services),
          counters_(counters),
          mappings_(mappings),
          media_results_(media_results) {}

    void ServeActions(ActionHandlers& actions);

    // Returns the next batch of pending content, small enough for one request. It stays pending until the server
    // accepts it.
    PendingUpload GetNext(const ServiceKey& service_key);
    std::map<ServiceKey, std::map<ServiceInfo, int64_t>> Count();

    // Discards all pending content of the service.
    void Delete(const ServiceKey& service_key);

private:
    using Update = repository::ClientToServerUpdate;

    void AddMappings(Update& update, ServiceId service_id);
    void AddPairs(Update& update, ServiceId service_id);
    void AddFilePetitions(Update& update, ServiceId service_id);
    std::vector<MappingsChanges::Mapping> GetMappings(const std::string& table);

    Sqlite& db_;
    AfterJob& after_job_;
    MasterDefinitions& definitions_;
    ServiceTables& services_;
    ServiceCounters& counters_;
    Mappings& mappings_;
    MediaResults& media_results_;
};

}  // namespace tarvel::client

#pragma once

#include "client/db/Mappings.h"
#include "client/db/ServiceTables.h"
#include "foundation/runtime/AfterJob.h"

namespace tarvel::client {

// What waits for its upload to a service: mappings, files, tag siblings and parents, and petitions to delete any of
// them. Owned by the database and used on its thread.
class PendingContent {
public:
    PendingContent(Sqlite& db, AfterJob& after_job, ServiceTables& services, Mappings& mappings)
        : db_(db), after_job_(after_job), services_(services), mappings_(mappings) {}

    void ServeActions(ActionHandlers& actions);

    // Nothing of it will be uploaded.
    void Delete(const ServiceKey& service_key);

private:
    std::vector<MappingsChanges::Mapping> GetMappings(const std::string& table);

    Sqlite& db_;
    AfterJob& after_job_;
    ServiceTables& services_;
    Mappings& mappings_;
};

}  // namespace tarvel::client

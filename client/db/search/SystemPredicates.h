#pragma once

#include "client/db/common/RunningClient.h"
#include "client/db/services/ServiceCounters.h"
#include "client/db/services/ServiceTables.h"
#include "client/media/search/Predicate.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// Lists the system predicates that a search page offers for a service, some with the number of files that they find.
// Owned by the database and used on its thread.
class SystemPredicates {
public:
    SystemPredicates(Sqlite& db, ServiceTables& services, ServiceCounters& counters, RunningClient& client)
        : db_(db), services_(services), counters_(counters), client_(client) {}

    void ServeActions(ActionHandlers& actions);

    Predicates Get(const ServiceKey& service_key);  // sorted for display

private:
    Predicates GetForFileService(ServiceId service_id);
    void AddEverything(Predicates& predicates, int64_t num_files);

    Sqlite& db_;
    ServiceTables& services_;
    ServiceCounters& counters_;
    RunningClient& client_;
};

}  // namespace tarvel::client

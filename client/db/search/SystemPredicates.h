#pragma once

#include "client/db/common/FamilyTools.h"
#include "client/media/search/Predicate.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// Lists the system predicates that a search page offers for a service, some with the number of files that they find.
// Owned by the database and used on its thread.
class SystemPredicates : FamilyTools {
public:
    explicit SystemPredicates(const FamilyTools& tools) : FamilyTools(tools) {}

    void ServeActions(ActionHandlers& actions);

    Predicates Get(const ServiceKey& service_key);  // sorted for display

private:
    Predicates GetForFileService(ServiceId service_id);
    void AddEverything(Predicates& predicates, int64_t num_files);
};

}  // namespace tarvel::client

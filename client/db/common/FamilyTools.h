#pragma once

#include "client/db/common/MasterDefinitions.h"
#include "client/db/common/RunningClient.h"
#include "client/db/services/ServiceCounters.h"
#include "client/db/services/ServiceTables.h"
#include "foundation/runtime/database/AfterJob.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::client {

// What nearly every family of tables works with. The database has one, and each family derives from it:
//
//     class FileImports : FamilyTools {
//     public:
//         FileImports(const FamilyTools& tools, ServiceFiles& files) : FamilyTools(tools), files_(files) {}
//
// What else a family needs, above all the families that it builds on, are further parameters of its constructor.
struct FamilyTools {
    Sqlite& db_;
    AfterJob& after_job_;
    RunningClient& client_;
    MasterDefinitions& definitions_;
    ServiceTables& services_;
    ServiceCounters& counters_;
};

}  // namespace tarvel::client

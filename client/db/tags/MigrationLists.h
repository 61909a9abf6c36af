#pragma once

#include <string>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/media/db_actions/MigrationActions.h"

namespace tarvel::client {

// The work lists of running tag migrations, one table in durable_temp for each. Owned by the database and used on its
// thread.
class MigrationLists : FamilyTools {
public:
    explicit MigrationLists(const FamilyTools& tools) : FamilyTools(tools) {}

    void ServeActions(ActionHandlers& actions);

private:
    using Statuses = std::set<ContentStatus>;

    void StartMappingsJob(const std::string& job_name, const ServiceKey& tag_service_key,
                          const MigrationMappingsFilter& filter, const Statuses& statuses);
    void StartPairsJob(const std::string& job_name, const ServiceKey& tag_service_key, ContentType content_type,
                       const Statuses& statuses);
    MigrationBatch<MigrationMapping> GetMappings(const std::string& job_name, const ServiceKey& tag_service_key,
                                                 const MigrationMappingsFilter& filter, const Statuses& statuses);
    MigrationBatch<MigrationPair> GetPairs(const std::string& job_name, const TagFilter& left, const TagFilter& right);

    std::vector<std::string> GetMappingsTables(const ServiceKey& file_service_key, const ServiceKey& tag_service_key,
                                               const Statuses& statuses);
    bool HasTagsOnMostFiles(ServiceId tag_service_id);
};

}  // namespace tarvel::client

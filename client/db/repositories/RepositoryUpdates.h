#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/files/MediaResults.h"
#include "client/db/files/ServiceFiles.h"
#include "client/db/maintenance/FileMaintenanceJobs.h"
#include "client/db/tags/TagPairs.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "foundation/network/repository/ContentUpdate.h"
#include "foundation/runtime/database/DatabaseConnection.h"

namespace tarvel::client {

// What the client has of its remote repositories: which update files there are, which of them it holds and has
// processed, and how the server's ids translate into its own. Owned by the database and used on its thread.
//
// Definitions updates say what the server's ids stand for, and content updates speak in these ids. An id without a
// translation means that definitions were lost: then all of them are processed again.
class RepositoryUpdates : FamilyTools {
public:
    RepositoryUpdates(const FamilyTools& tools, DatabaseConnection& connection, Publisher& publisher,
                      Mappings& mappings, ServiceFiles& files, MediaResults& media_results, TagPairs& tag_pairs,
                      FileMaintenanceJobs& maintenance_jobs)
        : FamilyTools(tools),
          connection_(connection),
          publisher_(publisher),
          mappings_(mappings),
          files_(files),
          media_results_(media_results),
          tag_pairs_(tag_pairs),
          maintenance_jobs_(maintenance_jobs) {}

    void ServeActions(ActionHandlers& actions);

private:
    using RowsPtr = std::shared_ptr<RepositoryUpdateRows>;
    class WorkTime;

    // ---- update files
    void Associate(const ServiceKey& service_key, const std::shared_ptr<const repository::Metadata>& slice);
    void Import(const Bytes& update, const Hash& hash, Mime mime);
    std::vector<Hash> GetMissing(const ServiceKey& service_key);
    std::vector<Hash> GetUnprocessed(const ServiceKey& service_key);
    RepositoryWork GetWork(const ServiceKey& service_key);
    RepositoryProgress GetProgress(const ServiceKey& service_key);
    void ScheduleMaintenance(const ServiceKey& service_key, FileMaintenanceJobType job_type);

    // ---- processing
    int64_t ProcessDefinitions(const ServiceKey& service_key, const Hash& hash, const RowsPtr& rows,
                               const JobKeyPtr& job_key, double work_time);
    int64_t ProcessContent(const ServiceKey& service_key, const Hash& hash, const RowsPtr& rows,
                           const JobKeyPtr& job_key, double work_time);
    void SetProcessed(ServiceId service_id, const Hash& hash);
    void AddFiles(ServiceId service_id, const std::vector<repository::ContentUpdate::FileRow>& rows);
    void PublishToHolders(ServiceId service_id, const std::vector<HashId>& hash_ids,
                          const std::function<ContentUpdate(const MediaResultPtr&)>& make_update);
    std::vector<MappingsChanges::Mapping> NormaliseMappings(
        ServiceId service_id, const std::vector<repository::ContentUpdate::MappingsRow>& rows);
    std::vector<TagPairs::Pair> NormalisePairs(ServiceId service_id,
                                               const std::vector<repository::ContentUpdate::TagPairRow>& rows);

    // This maps the server's ids to the client's. The functions below throw if one is unknown.
    using Ids = std::map<int64_t, int64_t>;
    Ids NormaliseHashIds(ServiceId service_id, std::vector<int64_t> service_hash_ids);
    Ids NormaliseTagIds(ServiceId service_id, std::vector<int64_t> service_tag_ids);
    Ids Normalise(ServiceId service_id, const std::string& select, std::vector<int64_t> service_ids);
    [[noreturn]] void HandleCriticalDefinitionError(ServiceId service_id);

    std::vector<Hash> GetMissingThumbnails(const ServiceKey& service_key);
    void Reset(const ServicePtr& service);
    MappingsChanges GetPendingMappings(ServiceId service_id);

    DatabaseConnection& connection_;
    Publisher& publisher_;
    Mappings& mappings_;
    ServiceFiles& files_;
    MediaResults& media_results_;
    TagPairs& tag_pairs_;
    FileMaintenanceJobs& maintenance_jobs_;
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/duplicates/DuplicateGroups.h"
#include "client/db/files/MediaResults.h"
#include "client/db/similarity/PerceptualHashes.h"
#include "client/media/db_actions/FinishedMaintenanceJob.h"

namespace tarvel::client {

// The files that file maintenance is to look at, and what it found out about them. A file has at most one job of each
// type. Owned by the database and used on its thread.
class FileMaintenanceJobs : FamilyTools {
public:
    FileMaintenanceJobs(const FamilyTools& tools, PerceptualHashes& perceptual_hashes, DuplicateGroups& duplicates,
                        MediaResults& media_results)
        : FamilyTools(tools),
          perceptual_hashes_(perceptual_hashes),
          duplicates_(duplicates),
          media_results_(media_results) {}

    void ServeActions(ActionHandlers& actions);

    // Times are seconds since the epoch; 0 means that the job may start at once.
    void Add(const std::vector<HashId>& hash_ids, FileMaintenanceJobType job_type, int64_t time_can_start);
    void Cancel(FileMaintenanceJobType job_type);
    void Clear(const std::vector<FinishedMaintenanceJob>& jobs);  // records what they found

private:
    std::set<FileMaintenanceJobType> GetDueTypes();
    std::optional<std::pair<std::vector<Hash>, FileMaintenanceJobType>> GetJob(
        const std::vector<FileMaintenanceJobType>& job_types);
    std::map<FileMaintenanceJobType, int64_t> GetCounts();
    void Delete(HashId hash_id, FileMaintenanceJobType job_type);

    // Stores the job's result. Returns whether views must reload the file's media result.
    bool Record(HashId hash_id, const FinishedMaintenanceJob& job);
    void RecordInfo(HashId hash_id, const FileInfo& info);

    PerceptualHashes& perceptual_hashes_;
    DuplicateGroups& duplicates_;
    MediaResults& media_results_;
};

}  // namespace tarvel::client

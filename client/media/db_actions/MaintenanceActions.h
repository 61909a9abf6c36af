#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/core/Ids.h"
#include "client/media/places/DrivePlace.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"

// Upkeep of the database and of the files that it knows. Stop times are in whole seconds since the epoch.

namespace tarvel::client {

enum FileMaintenanceJobType : int {
    REGENERATE_FILE_DATA_JOB_FILE_METADATA = 0,
    REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL = 1,
    REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL = 2,
    REGENERATE_FILE_DATA_JOB_OTHER_HASHES = 3,
    REGENERATE_FILE_DATA_JOB_DELETE_NEIGHBOUR_DUPES = 4,
    REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE = 5,
    REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA = 6,
    REGENERATE_FILE_DATA_JOB_FIX_PERMISSIONS = 7,
    REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP = 8,
    REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA = 9,
    REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP = 10,
};

struct FinishedMaintenanceJob;

// Why a record was deleted whose file was missing or damaged. The user never wanted that, so the file may come back.
inline constexpr const char* LOST_FILE_DELETION_REASON = "Record deleted during File Integrity check.";

namespace action {

// ---- the queue of file maintenance

inline constexpr WriteAction<void(std::vector<HashId>, FileMaintenanceJobType, int64_t time_can_start)>
    file_maintenance_add_jobs{"file_maintenance_add_jobs"};
inline constexpr WriteAction<void(std::vector<Hash>, FileMaintenanceJobType, int64_t time_can_start)>
    file_maintenance_add_jobs_hashes{"file_maintenance_add_jobs_hashes"};
inline constexpr WriteAction<void(FileMaintenanceJobType)> file_maintenance_cancel_jobs{"file_maintenance_cancel_jobs"};
inline constexpr WriteAction<void(std::vector<FinishedMaintenanceJob>)> file_maintenance_clear_jobs{
    "file_maintenance_clear_jobs"};
// Files with a due job of the first type that has any, in the given order (none: the preferred one).
inline constexpr ReadAction<std::optional<std::pair<std::vector<Hash>, FileMaintenanceJobType>>(
    std::vector<FileMaintenanceJobType>)>
    file_maintenance_get_job{"file_maintenance_get_job"};
inline constexpr ReadAction<std::map<FileMaintenanceJobType, int64_t>()> file_maintenance_get_job_counts{
    "file_maintenance_get_job_counts"};

// ---- the database itself

inline constexpr WriteAction<void(MaintenanceMode, std::optional<int64_t> stop_time, bool force)> analyze{"analyze"};
inline constexpr WriteAction<void(MaintenanceMode, std::optional<int64_t> stop_time, bool force)> vacuum{"vacuum"};
inline constexpr ReadAction<std::vector<std::string>(std::optional<int64_t> stop_time)> maintenance_due{
    "maintenance_due"};
inline constexpr ReadAction<int64_t()> last_shutdown_work_time{"last_shutdown_work_time"};
inline constexpr WriteAction<void(int64_t)> write_last_shutdown_work_time{"last_shutdown_work_time"};
inline constexpr WriteAction<void()> db_integrity{"db_integrity"};
inline constexpr WriteAction<void()> clear_orphan_file_records{"clear_orphan_file_records"};
inline constexpr WriteAction<void()> clear_orphan_tables{"clear_orphan_tables"};
inline constexpr WriteAction<void()> cull_file_viewing_statistics{"cull_file_viewing_statistics"};
inline constexpr WriteAction<void()> regenerate_ac_cache{"regenerate_ac_cache"};
inline constexpr ReadAction<bool(std::optional<int64_t> stop_time, std::optional<int64_t> caller_limit,
                                 bool for_processing)>
    load_into_disk_cache{"load_into_disk_cache"};
inline constexpr WriteAction<void(DrivePlace)> backup{"backup"};

}  // namespace action
}  // namespace tarvel::client

#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/base/TextLookup.h"

// The names, descriptions, weights and order of the file maintenance job types. FilesMaintenanceManager, the database
// and the file maintenance window use them.

namespace tarvel::client {

inline constexpr TextLookup<FileMaintenanceJobType, 11> regen_file_enum_to_str_lookup{{{
    {REGENERATE_FILE_DATA_JOB_FILE_METADATA, "regenerate file metadata"},
    {REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL, "regenerate thumbnail"},
    {REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL, "regenerate thumbnail if incorrect size"},
    {REGENERATE_FILE_DATA_JOB_OTHER_HASHES, "regenerate non-standard hashes"},
    {REGENERATE_FILE_DATA_JOB_DELETE_NEIGHBOUR_DUPES, "delete duplicate neighbours with incorrect file extension"},
    {REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE, "check if file is present in file system"},
    {REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA, "check full file data integrity"},
    {REGENERATE_FILE_DATA_JOB_FIX_PERMISSIONS, "fix file read/write permissions"},
    {REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP,
     "check for membership in the similar files search system"},
    {REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA, "regenerate similar files metadata"},
    {REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP, "regenerate file modified date"},
}}};

inline constexpr TextLookup<FileMaintenanceJobType, 11> regen_file_enum_to_description_lookup{{{
    {REGENERATE_FILE_DATA_JOB_FILE_METADATA,
     "This regenerates file metadata like resolution and duration, or even filetype (such as mkv->webm), which may "
     "have been misparsed in a previous version."},
    {REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL,
     "This forces a complete regeneration of the thumbnail from the source file."},
    {REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL,
     "This looks for the existing thumbnail, and if it is not the correct resolution or is missing, will regenerate a "
     "new one for the source file."},
    {REGENERATE_FILE_DATA_JOB_OTHER_HASHES,
     "This regenerates tarvel's store of md5, sha1, and sha512 supplementary hashes, which it can use for various "
     "external (usually website) lookups."},
    {REGENERATE_FILE_DATA_JOB_DELETE_NEIGHBOUR_DUPES,
     "Sometimes, a file metadata regeneration will mean a new filetype and thus a new file extension. If the existing, "
     "incorrectly named file is in use, it must be copied rather than renamed, and so there is a spare duplicate left "
     "over after the operation. This jobs cleans up the duplicate at a later time."},
    {REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE,
     "This checks to see if the file is present in the file system as expected. If it is not, the internal file record "
     "in the database is removed, just as if the file were deleted. Use this if you have manually deleted or otherwise "
     "lost a number of files from your file structure and need tarvel to re-sync with what it has. Missing files will "
     "have their known URLs exported to your database directory if you wish to attempt to re-download them."},
    {REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA,
     "This does the same check as the 'present' job, and if the file is where it is expected, it ensures its file "
     "content, byte-for-byte, is correct. This is a heavy job, so be wary. Files that are incorrect will be exported "
     "to your database directory along with their known URLs."},
    {REGENERATE_FILE_DATA_JOB_FIX_PERMISSIONS,
     "This ensures that files in the file system are readable and writeable. For Linux/OS X users, it specifically "
     "sets 644. If you wish to run this job on Linux/OS X, ensure you are first the file owner of all your files."},
    {REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP,
     "This checks to see if files should be in the similar files system, and if they are falsely in or falsely out, it "
     "will remove their record or queue them up for a search as appropriate. It is useful to repair database damage."},
    {REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA,
     "This forces a regeneration of the file's similar-files 'phashes'. It is not useful unless you know there is "
     "missing data to repair."},
    {REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP,
     "This rechecks the file's modified timestamp and saves it to the database."},
}}};

// Job weights measure the cost per file against the user's work limit. One "file" in the options is one big job.
inline constexpr int64_t NORMALISED_BIG_JOB_WEIGHT = 100;
constexpr int64_t GetJobWeight(FileMaintenanceJobType job_type) {
    switch (job_type) {
        case REGENERATE_FILE_DATA_JOB_FILE_METADATA:
        case REGENERATE_FILE_DATA_JOB_OTHER_HASHES:
        case REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA:
        case REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA:
            return 100;
        case REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL:
        case REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP:
            return 50;
        case REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL:
        case REGENERATE_FILE_DATA_JOB_DELETE_NEIGHBOUR_DUPES:
        case REGENERATE_FILE_DATA_JOB_FIX_PERMISSIONS:
            return 25;
        case REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP:
            return 10;
        case REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE:
            return 5;
    }
    return NORMALISED_BIG_JOB_WEIGHT;
}

// Returns the job types whose work a job of this type includes. Queuing or finishing it removes those jobs of the same
// file.
inline std::vector<FileMaintenanceJobType> GetOverruledJobs(FileMaintenanceJobType job_type) {
    switch (job_type) {
        case REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL:
            return {REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL};
        case REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA:
            return {REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE};
        case REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA:
            return {REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP};
        default:
            return {};
    }
}

// The database hands out due jobs in this order.
inline constexpr std::array ALL_REGEN_JOBS_IN_PREFERRED_ORDER = {
    REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE,
    REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA,
    REGENERATE_FILE_DATA_JOB_FILE_METADATA,
    REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL,
    REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL,
    REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA,
    REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP,
    REGENERATE_FILE_DATA_JOB_FIX_PERMISSIONS,
    REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP,
    REGENERATE_FILE_DATA_JOB_OTHER_HASHES,
    REGENERATE_FILE_DATA_JOB_DELETE_NEIGHBOUR_DUPES,
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <set>
#include <variant>

#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/base/Bytes.h"
#include "foundation/files/FileHandling.h"

namespace tarvel::client {

// What file maintenance found out about a file, for the database to record. The database also takes the job from its
// queue, if it is there.
struct FinishedMaintenanceJob {
    struct ModifiedTimestamp {
        int64_t seconds = 0;
        bool operator==(const ModifiedTimestamp&) const = default;
    };
    struct SimilarFilesMembership {  // whether it belongs into the search for similar files
        bool wanted = false;
        bool operator==(const SimilarFilesMembership&) const = default;
    };
    using PerceptualHashes = std::set<Bytes>;
    // Of the job's type; std::monostate: nothing to record. Of FileHashes only the digests beside the SHA-256 count.
    using Data =
        std::variant<std::monostate, FileInfo, FileHashes, ModifiedTimestamp, SimilarFilesMembership, PerceptualHashes>;

    Hash hash;
    FileMaintenanceJobType job_type = REGENERATE_FILE_DATA_JOB_FILE_METADATA;
    Data data = {};

    bool operator==(const FinishedMaintenanceJob&) const = default;
};

}  // namespace tarvel::client

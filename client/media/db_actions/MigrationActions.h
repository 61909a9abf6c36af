#pragma once

#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/core/tags/TagFilter.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"

// How a tag migration reads a tag service: it starts a job, which lists what there is to read, takes batches off that
// list, and clears the job. A job's name is "migrate_" and 32 hexadecimal digits.

namespace tarvel::client {

using MigrationMapping = std::pair<Hash, std::set<std::string>>;  // a file's hash, of any type, and its tags
using MigrationPair = std::pair<std::string, std::string>;        // bad and good tag, or child and parent

inline constexpr size_t MIGRATION_BATCH_SIZE = 256;

template <class Row>
struct MigrationBatch {
    std::vector<Row> rows;  // may be empty before the end, when the filters pass nothing for a while
    bool is_last = false;
};

// Which mappings a migration reads.
struct MigrationMappingsFilter {
    ServiceKey file_service_key;
    std::string hash_type;                      // "sha256", "md5", "sha1" or "sha512"; files without one are skipped
    std::optional<std::set<Hash>> hashes = {};  // SHA-256; no value: all files
    TagFilter tag_filter = {};
};

namespace action {

inline constexpr WriteAction<void(std::string job_name, ServiceKey tag_service_key, MigrationMappingsFilter,
                                  std::set<ContentStatus>)>
    migration_start_mappings_job{"migration_start_mappings_job"};
inline constexpr WriteAction<void(std::string job_name, ServiceKey tag_service_key, ContentType,
                                  std::set<ContentStatus>)>
    migration_start_pairs_job{"migration_start_pairs_job"};

// The filter's hashes are ignored here.
inline constexpr ReadAction<MigrationBatch<MigrationMapping>(std::string job_name, ServiceKey tag_service_key,
                                                             MigrationMappingsFilter, std::set<ContentStatus>)>
    migration_get_mappings{"migration_get_mappings"};
inline constexpr ReadAction<MigrationBatch<MigrationPair>(std::string job_name, TagFilter left, TagFilter right)>
    migration_get_pairs{"migration_get_pairs"};

inline constexpr WriteAction<void(std::string job_name)> migration_clear_job{"migration_clear_job"};

}  // namespace action

}  // namespace tarvel::client

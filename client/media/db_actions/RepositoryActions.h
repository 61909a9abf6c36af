#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "client/core/db_actions/ServiceActions.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/db_actions/SearchActions.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::repository {
class ClientToServerUpdate;
class Metadata;
}  // namespace tarvel::repository

// What the database keeps of remote repositories: their update files, what was processed, and what waits for upload.

namespace tarvel::client {

class MediaResult;
class RepositoryUpdateRows;  // an update file that is processed piece by piece; keeps its place between calls

struct RepositoryProgress {
    int64_t num_held = 0;
    int64_t num_processed = 0;
    int64_t num_known = 0;
    bool operator==(const RepositoryProgress&) const = default;
};

struct RepositoryWork {
    bool first_definitions_work = false;
    std::vector<Hash> definition_hashes;  // both in the order of the updates
    bool first_content_work = false;
    std::vector<Hash> content_hashes;
};

// The next piece of upload work: content for a tag or file repository, a file, a file that an IPFS daemon should let go
// of, or nothing.
struct UnpinRequest {
    Hash hash;
    std::string multihash;
};
using PendingUpload = std::variant<std::monostate, std::shared_ptr<repository::ClientToServerUpdate>,
                                   std::shared_ptr<MediaResult>, UnpinRequest>;

// The pending content that is not to be sent, named by its counts in nums_pending.
struct WithheldContent {
    std::set<ServiceInfo> kinds;
    std::set<ServiceInfo> deleted_kinds;  // only what was deleted from the service before
};

namespace action {

inline constexpr WriteAction<void(ServiceKey, std::shared_ptr<const repository::Metadata> slice)>
    associate_repository_update_hashes{"associate_repository_update_hashes"};
inline constexpr WriteAction<void(Bytes update, Hash, Mime)> import_update{"import_update"};
inline constexpr ReadAction<std::vector<Hash>(ServiceKey)> missing_repository_update_hashes{
    "missing_repository_update_hashes"};
inline constexpr ReadAction<std::vector<Hash>(ServiceKey)> repository_unprocessed_hashes{
    "repository_unprocessed_hashes"};
inline constexpr ReadAction<std::vector<Hash>(ServiceKey)> missing_thumbnail_hashes{"missing_thumbnail_hashes"};
inline constexpr ReadAction<RepositoryProgress(ServiceKey)> repository_progress{"repository_progress"};
inline constexpr ReadAction<RepositoryWork(ServiceKey)> repository_update_hashes_to_process{
    "repository_update_hashes_to_process"};

// Both go on for about the work time (seconds) and return the number of rows processed; the rows remember where they
// are, also after an error: every part is safe to repeat.
// Both commit: the rows of 30 seconds would take seconds, and the user's clicks would wait.
inline constexpr WriteAction<int64_t(ServiceKey, Hash, std::shared_ptr<RepositoryUpdateRows>, JobKeyPtr, double)>
    process_repository_definitions{"process_repository_definitions"};
inline constexpr WriteAction<int64_t(ServiceKey, Hash, std::shared_ptr<RepositoryUpdateRows>, JobKeyPtr, double)>
    process_repository_content{"process_repository_content"};

inline constexpr WriteAction<void(ServiceKey, FileMaintenanceJobType)> schedule_repository_update_file_maintenance{
    "schedule_repository_update_file_maintenance"};
inline constexpr WriteAction<void(ServicePtr)> reset_repository{"reset_repository"};
inline constexpr ReadAction<PendingUpload(ServiceKey, WithheldContent)> pending{"pending"};
inline constexpr ReadAction<std::map<ServiceInfo, int64_t>(ServiceKey, std::set<ServiceInfo> kinds)>
    nums_pending_deleted{"nums_pending_deleted"};

}  // namespace action
}  // namespace tarvel::client

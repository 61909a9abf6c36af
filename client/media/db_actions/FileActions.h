#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/core/Ids.h"
#include "foundation/base/Actions.h"
#include "foundation/base/model/ContentUpdate.h"
#include "foundation/base/serialisation/Json.h"

// What the database answers and changes about files, and about the folders that hold their bytes.

namespace tarvel::client {

class MediaResult;
class TagsManager;
struct ImportedFile;

struct ImportFileStatus {
    ImportStatus status = STATUS_UNKNOWN;
    std::optional<Hash> hash;
    std::string note;
    bool operator==(const ImportFileStatus&) const = default;
};

// Whether nothing in the database wants the bytes any more.
enum OrphanTest : int { ORPHAN_TEST_FILE, ORPHAN_TEST_THUMBNAIL };

struct IdealLocations {
    std::map<std::filesystem::path, double> weights;
    std::optional<std::filesystem::path> thumbnail_override;
    bool operator==(const IdealLocations&) const = default;
};

struct RepairedLocation {
    std::filesystem::path wrong_folder;
    std::string prefix;
    std::filesystem::path right_folder;
};

namespace action {

// ---- records

// Media results that are not cached are built. Unknown ids and hashes are omitted.
inline constexpr ReadAction<std::vector<std::shared_ptr<MediaResult>>(std::vector<HashId>)> media_results_from_ids{
    "media_results_from_ids"};
// If `sorted` is set, the results are in the order of the hashes.
inline constexpr ReadAction<std::vector<std::shared_ptr<MediaResult>>(std::vector<Hash>, bool sorted)> media_results{
    "media_results"};
inline constexpr ReadAction<std::map<HashId, std::shared_ptr<const TagsManager>>(std::vector<HashId>)>
    force_refresh_tags_managers{"force_refresh_tags_managers"};

// These omit unknown ids and hashes.
inline constexpr ReadAction<std::map<HashId, Hash>(std::vector<HashId>)> hash_ids_to_hashes{"hash_ids_to_hashes"};
inline constexpr ReadAction<std::map<HashId, Hash>(std::vector<Hash>)> hashes_to_hash_ids{"hash_ids_to_hashes"};
// Types are "sha256", "md5", "sha1" and "sha512"; files without a hash of the wanted type are left out.
inline constexpr ReadAction<std::vector<Bytes>(std::vector<Bytes>, std::string given_type, std::string wanted_type)>
    file_hashes{"file_hashes"};

// ---- importing

inline constexpr ReadAction<ImportFileStatus(std::string hash_type, Bytes hash, std::string prefix)> hash_status{
    "hash_status"};
inline constexpr ReadAction<std::vector<ImportFileStatus>(std::string url)> url_statuses{"url_statuses"};
inline constexpr WriteAction<std::pair<ImportStatus, std::string>(std::shared_ptr<const ImportedFile>)> import_file{
    "import_file"};

// ---- changes of any kind

inline constexpr WriteAction<void(std::shared_ptr<const ServiceKeysToContentUpdates>, bool do_pubsubs)> content_updates{
    "content_updates"};

// ---- where files are

inline constexpr ReadAction<std::vector<Hash>(std::vector<Hash>, ServiceKey)> filter_hashes{"filter_hashes"};
inline constexpr ReadAction<std::vector<Hash>(std::vector<Hash>)> in_inbox{"in_inbox"};  // those of them that are
inline constexpr ReadAction<std::vector<Hash>(std::optional<int64_t> limit, std::optional<int64_t> minimum_age)>
    trash_hashes{"trash_hashes"};
inline constexpr ReadAction<std::string(Hash)> file_notes{"file_notes"};
inline constexpr ReadAction<std::map<std::string, JsonValue>()> library_stats{"library_stats"};

// ---- folders of the file store: prefix "f00" to "fff" of files and "t00" to "tff" of thumbnails

inline constexpr ReadAction<bool(OrphanTest, Hash)> is_an_orphan{"is_an_orphan"};
// Files that were deleted for good, but may still lie on a drive, until somebody tells that they are gone from there.
inline constexpr ReadAction<std::vector<Hash>()> files_to_delete{"files_to_delete"};
inline constexpr WriteAction<void(std::vector<Hash>)> forget_files_to_delete{"forget_files_to_delete"};

inline constexpr ReadAction<std::map<std::string, std::filesystem::path>()> client_files_locations{
    "client_files_locations"};
inline constexpr ReadAction<IdealLocations()> ideal_client_files_locations{"ideal_client_files_locations"};
inline constexpr WriteAction<void(IdealLocations)> write_ideal_client_files_locations{"ideal_client_files_locations"};

// The folder must be there already, with all its files. The database's thread never waits for their drive.
inline constexpr WriteAction<void(std::string prefix, std::filesystem::path destination)> relocate_client_files{
    "relocate_client_files"};
inline constexpr WriteAction<void(std::vector<RepairedLocation>)> repair_client_files{"repair_client_files"};

}  // namespace action
}  // namespace tarvel::client

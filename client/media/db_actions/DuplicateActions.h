#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "client/core/Ids.h"
#include "client/media/db_actions/SearchActions.h"
#include "foundation/base/Actions.h"
#include "foundation/base/model/ContentUpdate.h"

// What the database knows and changes about files that look alike.

namespace tarvel::client {

struct FileDuplicateInfo {
    bool is_king = true;
    std::map<DuplicateType, int64_t> counts;
    bool operator==(const FileDuplicateInfo&) const = default;
};

struct DuplicateHashesQuery {
    ServiceKey file_service_key;
    Hash hash;
    DuplicateType duplicate_type;
    std::optional<std::set<HashId>> allowed_hash_ids;
    std::optional<std::set<HashId>> preferred_hash_ids;
};

struct DuplicatePairDecision {
    DuplicateType duplicate_type;
    Hash hash_a;
    Hash hash_b;
    std::shared_ptr<const ServiceKeysToContentUpdates> updates;  // may be null
};

namespace action {

inline constexpr ReadAction<FileDuplicateInfo(ServiceKey, Hash)> file_duplicate_info{"file_duplicate_info"};
// The result begins with the given file.
inline constexpr ReadAction<std::vector<Hash>(DuplicateHashesQuery)> file_duplicate_hashes{"file_duplicate_hashes"};

inline constexpr ReadAction<std::vector<std::pair<Hash, Hash>>(FileSearchContextPtr, bool both_files_match)>
    duplicate_pairs_for_filtering{"duplicate_pairs_for_filtering"};
inline constexpr ReadAction<int64_t(FileSearchContextPtr, bool both_files_match)> potential_duplicates_count{
    "potential_duplicates_count"};
inline constexpr ReadAction<std::vector<Hash>(FileSearchContextPtr, bool both_files_match)>
    random_potential_duplicate_hashes{"random_potential_duplicate_hashes"};
inline constexpr WriteAction<void(std::vector<DuplicatePairDecision>)> duplicate_pair_status{"duplicate_pair_status"};
inline constexpr WriteAction<void(Hash)> duplicate_set_king{"duplicate_set_king"};

inline constexpr WriteAction<void(std::vector<Hash>)> clear_false_positive_relations{"clear_false_positive_relations"};
inline constexpr WriteAction<void(std::vector<Hash>)> clear_false_positive_relations_between_groups{
    "clear_false_positive_relations_between_groups"};
inline constexpr WriteAction<void(std::vector<Hash>)> dissolve_alternates_group{"dissolve_alternates_group"};
inline constexpr WriteAction<void(std::vector<Hash>)> dissolve_duplicates_group{"dissolve_duplicates_group"};
inline constexpr WriteAction<void(std::vector<Hash>)> remove_alternates_member{"remove_alternates_member"};
inline constexpr WriteAction<void(std::vector<Hash>)> remove_duplicates_member{"remove_duplicates_member"};
inline constexpr WriteAction<void(std::vector<Hash>)> remove_potential_pairs{"remove_potential_pairs"};
inline constexpr WriteAction<void()> delete_potential_duplicate_pairs{"delete_potential_duplicate_pairs"};

// ---- the search for files that look alike

// Returns the number of files by the largest distance searched; the key std::nullopt counts files that were never
// searched.
inline constexpr ReadAction<std::map<std::optional<int>, int64_t>()> similar_files_maintenance_status{
    "similar_files_maintenance_status"};
// Stop times are in whole seconds since the epoch.
inline constexpr WriteAction<void(JobKeyPtr, std::optional<int64_t> stop_time)> maintain_similar_files_tree{
    "maintain_similar_files_tree"};
inline constexpr WriteAction<void(int search_distance, JobKeyPtr, std::optional<int64_t> stop_time)>
    maintain_similar_files_search_for_potential_duplicates{"maintain_similar_files_search_for_potential_duplicates"};
inline constexpr WriteAction<void()> regenerate_similar_files{"regenerate_similar_files"};
inline constexpr WriteAction<void(std::vector<Hash>)> reset_potential_search_status{"reset_potential_search_status"};

}  // namespace action
}  // namespace tarvel::client

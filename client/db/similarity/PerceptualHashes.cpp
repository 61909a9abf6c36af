#include "client/db/similarity/PerceptualHashes.h"

#include <algorithm>

#include "client/db/common/ScratchFiles.h"
#include "client/media/db_actions/DuplicateActions.h"

namespace tarvel::client {

namespace {

constexpr int64_t MIN_FILES_DUE = 100;

}  // namespace

void PerceptualHashes::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::similar_files_maintenance_status, &PerceptualHashes::GetStatus, this);
    actions.Serve(action::maintain_similar_files_tree, &PerceptualHashes::MaintainTree, this);
    actions.Serve(action::regenerate_similar_files, &PerceptualHashes::Regenerate, this);
    actions.Serve(action::reset_potential_search_status,
                  [this](const std::vector<Hash>& hashes) { ResetSearch(definitions_.FindHashIds(hashes)); });
}

// ---- the hashes of files

void PerceptualHashes::AssociateFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes) {
    int64_t new_rows = 0;
    for (const Bytes& perceptual_hash : perceptual_hashes) {
        new_rows += db_.Execute("INSERT OR IGNORE INTO shape_perceptual_hash_map (phash_id, hash_id) VALUES (?, ?);",
                                tree_.GetId(perceptual_hash), hash_id);
    }
    if (new_rows > 0) {
        db_.Execute("REPLACE INTO shape_search_cache (hash_id, searched_distance) VALUES (?, NULL);", hash_id);
    }
}

void PerceptualHashes::SetFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes) {
    Disassociate({hash_id});
    AssociateFile(hash_id, perceptual_hashes);
}

bool PerceptualHashes::HasFile(HashId hash_id) {
    return db_.QueryOne<int>("SELECT 1 FROM shape_search_cache WHERE hash_id = ?;", hash_id).has_value();
}

void PerceptualHashes::DeleteFiles(const std::vector<HashId>& hash_ids) {
    FillScratchFiles(db_, hash_ids);
    db_.Execute("DELETE FROM shape_search_cache WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);");
    Disassociate(hash_ids);
}

void PerceptualHashes::Disassociate(const std::vector<HashId>& hash_ids) {
    FillScratchFiles(db_, hash_ids);
    auto ids = db_.QueryList<int64_t>(
        "SELECT DISTINCT phash_id FROM mem.scratch_files CROSS JOIN shape_perceptual_hash_map USING (hash_id);");
    db_.Execute("DELETE FROM shape_perceptual_hash_map WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);");
    tree_.DropUnused(ids);
}

// ---- similar files

std::vector<std::pair<HashId, int>> PerceptualHashes::Search(HashId hash_id, int max_distance) {
    std::map<int64_t, int> distances;  // by hash
    std::vector<uint64_t> own;
    for (auto&& [id, phash] : db_.Query<int64_t, Bytes>(
             "SELECT phash_id, phash FROM shape_perceptual_hash_map CROSS JOIN shape_perceptual_hashes USING "
             "(phash_id) WHERE hash_id = ?;",
             hash_id)) {
        distances[id] = 0;
        own.push_back(ToBits(phash));
    }
    if (max_distance > 0) distances = tree_.Search(own, max_distance);

    std::vector<int64_t> ids;
    for (auto [id, distance] : distances) ids.push_back(id);
    std::map<HashId, int> files;
    for (auto [id, similar] : db_.SelectFromList<int64_t, HashId>(
             "SELECT phash_id, hash_id FROM shape_perceptual_hash_map WHERE phash_id IN {};", ids)) {
        auto [file, is_new] = files.emplace(similar, distances.at(id));
        file->second = std::min(file->second, distances.at(id));
    }
    return {files.begin(), files.end()};
}

// ---- the search for potential duplicates

std::vector<HashId> PerceptualHashes::GetUnsearched(int distance) {
    return db_.QueryList<HashId>(
        "SELECT hash_id FROM shape_search_cache WHERE searched_distance IS NULL OR searched_distance < ?;", distance);
}

void PerceptualHashes::SetSearched(HashId hash_id, int distance) {
    db_.Execute("UPDATE shape_search_cache SET searched_distance = ? WHERE hash_id = ?;", distance, hash_id);
}

void PerceptualHashes::ResetSearch(const std::vector<HashId>& hash_ids) {
    db_.ExecuteMany("UPDATE shape_search_cache SET searched_distance = NULL WHERE hash_id = ?;", hash_ids);
}

std::map<std::optional<int>, int64_t> PerceptualHashes::GetStatus() {
    std::map<std::optional<int>, int64_t> status;
    for (auto [distance, count] : db_.Query<std::optional<int>, int64_t>(
             "SELECT searched_distance, count(*) FROM shape_search_cache GROUP BY searched_distance;")) {
        status[distance] = count;
    }
    return status;
}

bool PerceptualHashes::IsMaintenanceDue() {
    const ClientOptions& options = client_.GetOptions();
    if (!options.GetBoolean("maintain_similar_files_duplicate_pairs_during_idle")) return false;
    return db_.QueryOne<int64_t>(
               "SELECT count(*) FROM (SELECT 1 FROM shape_search_cache WHERE searched_distance IS NULL OR "
               "searched_distance < ? LIMIT ?);",
               options.GetInteger("similar_files_duplicate_pairs_search_distance"), MIN_FILES_DUE) == MIN_FILES_DUE;
}

// ---- upkeep of the tree

void PerceptualHashes::MaintainTree(const JobKeyPtr& job_key, std::optional<int64_t> stop_time) {
    LongJobMessage message(publisher_, job_key, "similar files metadata maintenance", stop_time);
    tree_.MendBranches(message);
}

void PerceptualHashes::Regenerate() {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancel_on_shutdown = false});
    LongJobMessage message(publisher_, job_key, "regenerating similar file search data", std::nullopt);
    publisher_.pub(topic::modal_message, job_key);
    message.Show("purging search info of orphans");
    db_.Execute("DELETE FROM shape_perceptual_hash_map WHERE hash_id NOT IN (SELECT hash_id FROM current_files);");
    tree_.MakeAnew(message);
}

}  // namespace tarvel::client

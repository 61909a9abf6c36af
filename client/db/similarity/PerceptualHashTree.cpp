#include "client/db/similarity/PerceptualHashTree.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Globals.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

constexpr int64_t MAX_UNBALANCED_POPULATION = 16;
constexpr size_t NODES_READ_AT_ONCE = 1024;
constexpr int64_t MIN_NODES_READ_BEFORE_INDEX = 1024;
constexpr int64_t INDEXED_WHILE_ONE_NODE_IS_READ = 64;
constexpr size_t MAX_ADDED_TO_INDEX = 10000;

// Whether the branches of a node differ so much that a search gains from making them anew.
bool IsUnbalanced(int64_t inner, int64_t outer) {
    return inner + outer > MAX_UNBALANCED_POPULATION && std::min(inner, outer) * 2 < std::max(inner, outer);
}

void Note(std::map<int64_t, int>& distances, int64_t id, int distance) {
    auto [found, is_new] = distances.emplace(id, distance);
    found->second = std::min(found->second, distance);
}

const char* const WITHOUT_FILES =
    "NOT EXISTS (SELECT 1 FROM shape_perceptual_hash_map AS files WHERE files.phash_id = "
    "shape_perceptual_hashes.phash_id)";

}  // namespace

void PerceptualHashTree::ForgetCached() {
    index_.reset();
    num_nodes_read_ = 0;
}

// ---- hashes that come and go

int64_t PerceptualHashTree::GetId(const Bytes& perceptual_hash) {
    const uint64_t bits = ToBits(perceptual_hash);
    if (auto id =
            db_.QueryOne<int64_t>("SELECT phash_id FROM shape_perceptual_hashes WHERE phash = ?;", perceptual_hash)) {
        return *id;
    }
    int64_t id = *db_.Insert("INSERT INTO shape_perceptual_hashes (phash) VALUES (?);", perceptual_hash);
    AddLeaf(id, bits);
    if (index_) index_->Add({id, bits});
    return id;
}

void PerceptualHashTree::AddLeaf(int64_t id, uint64_t bits) {
    std::optional<int64_t> parent_id;
    std::optional<int64_t> next = db_.QueryOne<int64_t>("SELECT phash_id FROM shape_vptree WHERE parent_id IS NULL;");
    bool is_branch_queued = false;
    while (next) {
        int64_t node_id = *next;
        auto row = db_.QueryOne<Bytes, std::optional<int64_t>, std::optional<int64_t>, int64_t, std::optional<int64_t>,
                                int64_t>(
            "SELECT phash, radius, inner_id, inner_population, outer_id, outer_population FROM shape_vptree CROSS JOIN "
            "shape_perceptual_hashes USING (phash_id) WHERE phash_id = ?;",
            node_id);
        if (!row) break;  // a damaged tree: the leaf ends here, and its parent's next rebuild finds it
        auto [phash, radius, inner_id, inner_population, outer_id, outer_population] = *row;
        int64_t distance = GetDistance(ToBits(phash), bits);
        if (!radius || distance <= *radius) {
            next = inner_id;
            ++inner_population;
            if (!inner_id) {
                inner_id = id;
                radius = distance;
            }
        } else {
            next = outer_id;
            ++outer_population;
            if (!outer_id) outer_id = id;
        }
        // The highest such branch includes all below it.
        if (!is_branch_queued && IsUnbalanced(inner_population, outer_population)) {
            db_.Execute("INSERT OR IGNORE INTO shape_maintenance_branch_regen (phash_id) VALUES (?);", node_id);
            is_branch_queued = true;
        }
        db_.Execute(
            "UPDATE shape_vptree SET radius = ?, inner_id = ?, inner_population = ?, outer_id = ?, outer_population = "
            "? WHERE phash_id = ?;",
            radius, inner_id, inner_population, outer_id, outer_population, node_id);
        parent_id = node_id;
    }
    db_.Execute("INSERT OR REPLACE INTO shape_vptree VALUES (?, ?, NULL, NULL, 0, NULL, 0);", id, parent_id);
}

void PerceptualHashTree::DropUnused(const std::vector<int64_t>& ids) {
    db_.ExecuteMany(fmt::format("INSERT OR IGNORE INTO shape_maintenance_branch_regen (phash_id) SELECT phash_id FROM "
                                "shape_perceptual_hashes WHERE phash_id = ? AND {};",
                                WITHOUT_FILES),
                    ids);
}

// ---- searching

std::map<int64_t, int> PerceptualHashTree::Search(const std::vector<uint64_t>& hashes, int max_distance) {
    std::map<int64_t, int> distances;
    for (uint64_t bits : hashes) {
        if (index_ && index_->GetNumAdded() > MAX_ADDED_TO_INDEX) MakeIndex();
        if (!index_ && !SearchTree(bits, max_distance, distances)) MakeIndex();
        if (!index_) continue;
        for (auto [id, distance] : index_->Search(bits, max_distance)) Note(distances, id, distance);
    }
    return distances;
}

// Gives up once it is time for an index.
bool PerceptualHashTree::SearchTree(uint64_t bits, int max_distance, std::map<int64_t, int>& distances) {
    using OptionalId = std::optional<int64_t>;
    auto root = db_.QueryOne<int64_t, int64_t>(
        "SELECT phash_id, inner_population + outer_population FROM shape_vptree WHERE parent_id IS NULL;");
    if (!root) return true;
    auto [root_id, num_nodes] = *root;
    std::vector<int64_t> next = {root_id};
    int num_rounds = 0;
    for (; !next.empty(); ++num_rounds) {
        std::vector<int64_t> ids(next.end() - static_cast<std::ptrdiff_t>(std::min(next.size(), NODES_READ_AT_ONCE)),
                                 next.end());
        next.resize(next.size() - ids.size());
        num_nodes_read_ += static_cast<int64_t>(ids.size());
        if (num_nodes_read_ > std::max(MIN_NODES_READ_BEFORE_INDEX, num_nodes / INDEXED_WHILE_ONE_NODE_IS_READ)) {
            return false;
        }
        for (const auto& [id, phash, radius, inner_id, outer_id] :
             db_.SelectFromList<int64_t, Bytes, OptionalId, OptionalId, OptionalId>(
                 "SELECT phash_id, phash, radius, inner_id, outer_id FROM shape_vptree CROSS JOIN "
                 "shape_perceptual_hashes USING (phash_id) WHERE phash_id IN {};",
                 ids)) {
            const int distance = GetDistance(ToBits(phash), bits);
            if (distance <= max_distance) Note(distances, id, distance);
            if (!radius) continue;
            if (inner_id && distance <= *radius + max_distance) next.push_back(*inner_id);
            if (outer_id && distance + max_distance > *radius) next.push_back(*outer_id);
        }
    }
    if (TG::db_report_mode)
        ShowText(fmt::format("Similar file search completed in {} cycles.", ToHumanInt(num_rounds)));
    return true;
}

void PerceptualHashTree::MakeIndex() {
    index_ = PerceptualHashIndex(ReadHashes());  // a search may be cancelled on the way
}

std::vector<PerceptualHash> PerceptualHashTree::ReadHashes() {
    std::vector<PerceptualHash> hashes;
    for (auto&& [id, phash] : db_.Query<int64_t, Bytes>("SELECT phash_id, phash FROM shape_perceptual_hashes;")) {
        hashes.push_back({id, ToBits(phash)});
    }
    return hashes;
}

// ---- making branches anew

void PerceptualHashTree::MendBranches(LongJobMessage& message) {
    // Those that are not in the tree, after it was lost, would wait for ever.
    db_.Execute(
        "DELETE FROM shape_maintenance_branch_regen WHERE phash_id NOT IN (SELECT phash_id FROM shape_vptree);");
    // A branch takes those inside it off the queue, and leaves the others as large as they are.
    const auto ids = db_.QueryList<int64_t>(
        "SELECT phash_id FROM shape_maintenance_branch_regen CROSS JOIN shape_vptree USING (phash_id) ORDER BY "
        "inner_population + outer_population DESC;");
    for (size_t i = 0; i < ids.size() && !message.ShouldStop(); ++i) {
        if (!db_.QueryOne<int>("SELECT 1 FROM shape_maintenance_branch_regen WHERE phash_id = ?;", ids[i])) continue;
        message.Show("rebalancing similar file metadata - ", static_cast<int64_t>(i), std::ssize(ids));
        MendBranch(ids[i], message);
    }
}

void PerceptualHashTree::MendBranch(int64_t top_id, LongJobMessage& message) {
    const std::optional<int64_t> parent_id = GetParentId(top_id);
    std::vector<int64_t> ids;
    std::vector<int64_t> lost;
    std::vector<PerceptualHash> hashes;
    for (auto&& [id, phash, is_used] : db_.Query<int64_t, std::optional<Bytes>, bool>(
             "WITH RECURSIVE branch (phash_id) AS (SELECT ? UNION SELECT shape_vptree.phash_id FROM branch CROSS JOIN "
             "shape_vptree ON parent_id = branch.phash_id) SELECT branch.phash_id, phash, EXISTS (SELECT 1 FROM "
             "shape_perceptual_hash_map AS files WHERE files.phash_id = branch.phash_id) FROM branch LEFT JOIN "
             "shape_perceptual_hashes USING (phash_id);",
             top_id)) {
        ids.push_back(id);
        if (phash && is_used) {
            hashes.push_back({id, ToBits(*phash)});
        } else {
            lost.push_back(id);
        }
    }
    db_.ExecuteMany("DELETE FROM shape_vptree WHERE phash_id = ?;", ids);
    db_.ExecuteMany("DELETE FROM shape_maintenance_branch_regen WHERE phash_id = ?;", ids);
    db_.ExecuteMany("DELETE FROM shape_perceptual_hashes WHERE phash_id = ?;", lost);
    if (!lost.empty()) ForgetCached();  // SQLite gives their ids out again

    const int64_t growth = static_cast<int64_t>(hashes.size()) - static_cast<int64_t>(ids.size());
    std::optional<int64_t> new_top_id;
    if (!hashes.empty()) new_top_id = InsertBranch(parent_id, std::move(hashes), message);
    ReplaceBranch(parent_id, top_id, new_top_id, growth);
}

void PerceptualHashTree::ReplaceBranch(std::optional<int64_t> parent_id, int64_t old_top_id,
                                       std::optional<int64_t> new_top_id, int64_t growth) {
    int64_t child_id = old_top_id;
    for (auto node_id = parent_id; node_id; child_id = *std::exchange(node_id, GetParentId(*node_id))) {
        db_.Execute(
            "UPDATE shape_vptree SET inner_population = inner_population + (inner_id IS ?1) * ?2, outer_population = "
            "outer_population + (outer_id IS ?1) * ?2 WHERE phash_id = ?3;",
            child_id, growth, *node_id);
    }
    db_.Execute("UPDATE shape_vptree SET inner_id = ? WHERE phash_id = ? AND inner_id = ?;", new_top_id, parent_id,
                old_top_id);
    db_.Execute("UPDATE shape_vptree SET outer_id = ? WHERE phash_id = ? AND outer_id = ?;", new_top_id, parent_id,
                old_top_id);
}

std::optional<int64_t> PerceptualHashTree::GetParentId(int64_t id) {
    return db_.QueryOne<std::optional<int64_t>>("SELECT parent_id FROM shape_vptree WHERE phash_id = ?;", id)
        .value_or(std::nullopt);
}

int64_t PerceptualHashTree::InsertBranch(std::optional<int64_t> parent_id, std::vector<PerceptualHash> hashes,
                                         LongJobMessage& message) {
    const auto total = static_cast<int64_t>(hashes.size());
    auto nodes = MakeSimilarityTree(parent_id, std::move(hashes),
                                    [&](int64_t done) { message.Show("generating new branch -- ", done, total); });
    message.Show("branch constructed, now committing");
    // In the order of the table's key.
    const int64_t top_id = nodes.front().id;
    std::ranges::sort(nodes, {}, &SimilarityNode::id);
    for (const SimilarityNode& node : nodes) {
        db_.Execute("INSERT OR REPLACE INTO shape_vptree VALUES (?, ?, ?, ?, ?, ?, ?);", node.id, node.parent_id,
                    node.radius, node.inner_id, node.inner_population, node.outer_id, node.outer_population);
    }
    return top_id;
}

void PerceptualHashTree::MakeAnew(LongJobMessage& message) {
    message.Show("gathering all leaves");
    ForgetCached();
    db_.Execute("DELETE FROM shape_vptree;");
    db_.Execute("DELETE FROM shape_maintenance_branch_regen;");
    db_.Execute(fmt::format("DELETE FROM shape_perceptual_hashes WHERE {};", WITHOUT_FILES));
    std::vector<PerceptualHash> hashes = ReadHashes();
    message.Show(ToHumanInt(static_cast<int64_t>(hashes.size())) + " leaves found, now regenerating");
    if (!hashes.empty()) InsertBranch(std::nullopt, std::move(hashes), message);
}

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "foundation/base/model/Enumerations.h"
#include "server/db/PetitionScores.h"
#include "server/db/RepositoryFiles.h"
#include "server/db/RepositoryMappings.h"
#include "server/db/RepositoryTables.h"

namespace tarvel::server {

// The tag parents or the tag siblings of a repository: pairs of (child, parent) or (bad, good), and what its users want
// added and gone. A bad tag has one good tag at a time; proposals likewise, for each account.
//
// Whoever sends a change takes it for done, and shows it from then on. What is refused or denied is therefore published
// once more as it is, so that after the next update everybody shows the same.
//
// Approving a proposal is worth as much to its account, and denying it costs as much, as the repository has files with
// the pair's first tag; at least 1.
//
// Pairs are given by master ids. Used on the database's thread.
class RepositoryTagPairs {
public:
    using Pair = std::pair<int64_t, int64_t>;

    // The content type is tag parents or tag siblings.
    RepositoryTagPairs(ContentType content_type, Sqlite& db, RepositoryTables& tables, PetitionScores& scores,
                       const RepositoryMappings& mappings);

    // Gives the pair's service ids, or nothing when it was deleted. An overruling change adds it even then, approves
    // the proposals to add it, and deletes the sibling that the bad tag had.
    std::optional<Pair> Add(const Pair& master_tag_ids, const ContentChange& change, bool overrule);
    // Returns whether the bad tag has another sibling, which only an overruling change replaces.
    bool WouldReplace(const Pair& master_tag_ids) const;

    void Pend(const Pair& master_tag_ids, int64_t account_id, int64_t reason_id);      // unless the pair is there
    void Petition(const Pair& master_tag_ids, int64_t account_id, int64_t reason_id);  // if the pair is there

    // Approves the proposals to delete the pair. A pair that is not there is recorded as deleted, too.
    void Delete(const Pair& master_tag_ids, const ContentChange& change);

    void DenyPends(const Pair& master_tag_ids, const ContentChange& change);
    void DenyPetitions(const Pair& master_tag_ids, const ContentChange& change);

private:
    std::optional<Pair> FindServiceIds(const Pair& master_tag_ids) const;
    Pair GetServiceIds(const Pair& master_tag_ids, int64_t timestamp);
    void Remove(const Pair& ids, const ContentChange& change);
    // Lets the next update tell what a table holds. Returns whether it holds the pair.
    bool PublishAgain(const std::string& table, const Pair& ids, const ContentChange& change);
    std::optional<Pair> FindOtherSibling(const Pair& ids) const;
    // Returns whether there were any.
    bool SettleProposals(const std::string& table, const std::string& where, const Pair& ids,
                         std::optional<int64_t> first_service_tag_id, int64_t reward);

    const ContentType content_type_;
    Sqlite& db_;
    RepositoryTables& tables_;
    PetitionScores& scores_;
    const RepositoryMappings& mappings_;

    const std::string current_, deleted_, pending_, petitioned_;
    // The two columns of service ids and of master ids, as a list and as a condition.
    const std::string service_columns_, where_service_ids_;
    const std::string master_columns_, where_master_ids_;
    const std::string timestamp_column_;
};

}  // namespace tarvel::server

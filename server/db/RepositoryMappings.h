#pragma once

#include <cstdint>
#include <vector>

#include "server/db/PetitionScores.h"
#include "server/db/RepositoryFiles.h"
#include "server/db/RepositoryTables.h"

namespace tarvel::server {

// Which files a repository has under which tags, and what of that its users want gone. Used on the database's thread.
class RepositoryMappings {
public:
    RepositoryMappings(Sqlite& db, RepositoryTables& tables, PetitionScores& scores)
        : db_(db), tables_(tables), scores_(scores) {}

    // An overruling change also adds what was deleted. Otherwise the deletion is published once more, for the sender
    // takes the mapping for added.
    void Add(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids, const ContentChange& change,
             bool overrule);
    // Gives every file of one tag another tag too, except where that was deleted.
    void AddToFilesOf(int64_t service_tag_id, int64_t new_service_tag_id, const ContentChange& change);

    // These pass over mappings that the repository does not have.
    void Petition(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids, int64_t account_id,
                  int64_t reason_id);
    void Delete(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids, const ContentChange& change);

    // Publishes the mappings once more, for their petitioners took them for deleted.
    void DenyPetitions(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids,
                       const ContentChange& change);

    int64_t GetNumFiles(int64_t service_tag_id) const;

private:
    bool SettlePetitions(int64_t service_tag_id, int64_t service_hash_id, int64_t reward);  // whether there were any

    Sqlite& db_;
    RepositoryTables& tables_;
    PetitionScores& scores_;
};

}  // namespace tarvel::server

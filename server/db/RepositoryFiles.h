#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "server/db/PetitionScores.h"
#include "server/db/RepositoryTables.h"

namespace tarvel::server {

// Who changes a repository, and the stamp that decides which update tells the clients.
struct ContentChange {
    int64_t account_id;
    int64_t timestamp;
};

// Which files a repository has, and which ones its users want gone. Used on the database's thread.
class RepositoryFiles {
public:
    RepositoryFiles(Sqlite& db, RepositoryTables& tables, PetitionScores& scores)
        : db_(db), tables_(tables), scores_(scores) {}

    // An overruling change also adds a file that was deleted. Otherwise the deletion is published once more, for the
    // sender takes the file for added. Tells whether the repository has gained a file.
    bool Add(int64_t service_hash_id, const ContentChange& change, bool overrule);

    // These pass over files that the repository does not have.
    void Petition(const std::vector<int64_t>& service_hash_ids, int64_t account_id, int64_t reason_id);
    void Delete(const std::vector<int64_t>& service_hash_ids, const ContentChange& change);

    // Publishes the files once more, for their petitioners took them for deleted.
    void DenyPetitions(const std::vector<int64_t>& service_hash_ids, const ContentChange& change);

    int64_t GetTotalSize() const;  // bytes, with the files that are proposed. Looks at every file

private:
    // Lets the next update tell what a table holds. Returns whether it holds the file.
    bool PublishAgain(const std::string& table, int64_t service_hash_id, const ContentChange& change);
    bool SettlePetitions(int64_t service_hash_id, int64_t reward);  // whether there were any

    Sqlite& db_;
    RepositoryTables& tables_;
    PetitionScores& scores_;
};

}  // namespace tarvel::server

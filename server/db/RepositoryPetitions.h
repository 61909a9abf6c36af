#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "foundation/base/model/Enumerations.h"
#include "foundation/network/repository/Content.h"
#include "server/db/DatabaseActions.h"
#include "server/db/MasterDefinitions.h"
#include "server/db/RepositoryTables.h"

namespace tarvel::server {

// What the moderators of one repository look at: proposals that wait for a decision, and what an account has done. A
// petition is what one account proposes for one reason. Made for each action and used on the database's thread. Whoever
// calls it has checked the permissions.
class RepositoryPetitions {
public:
    using GetAccount = std::function<AccountPtr(int64_t account_id)>;

    RepositoryPetitions(Sqlite& db, MasterDefinitions& definitions, int64_t service_id, GetAccount get_account);

    // Returns any one petition, cut to a reviewable size. Throws NotFoundException "No petitions!".
    std::shared_ptr<repository::Petition> GetPetition(ContentType content_type, ContentStatus status);

    // Returns the number of waiting petitions of each kind, counted up to 1000.
    std::vector<PetitionCount> GetNumPetitions(const repository::Account& account);

    // The uploader's address and the time. Throws NotFoundException when it was not noted.
    std::pair<std::string, int64_t> GetIP(const Hash& hash);

    // "num_files", "num_files_bytes", "num_mappings" (up to 5000) and "petition_score".
    std::map<std::string, int64_t> GetAccountInfo(int64_t account_id);

private:
    // A Source is the petitioner and the reason.
    struct Source {
        int64_t account_id;
        int64_t reason_id;
    };
    Source PickSource(const std::string& table);
    std::shared_ptr<repository::Petition> MakePetition(ContentUpdateAction action, const Source& source,
                                                       std::vector<repository::ContentPtr> contents);

    std::shared_ptr<repository::Petition> GetFilesPetition();
    std::shared_ptr<repository::Petition> GetMappingsPetition();
    std::shared_ptr<repository::Petition> GetTagPairsPetition(ContentType content_type, ContentStatus status);

    Sqlite& db_;
    MasterDefinitions& definitions_;
    const int64_t service_id_;
    const GetAccount get_account_;
    RepositoryTables tables_;
    std::mt19937 random_{std::random_device()()};
};

}  // namespace tarvel::server

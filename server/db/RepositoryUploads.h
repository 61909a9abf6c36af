#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"
#include "server/db/MasterDefinitions.h"
#include "server/db/PetitionScores.h"
#include "server/db/RepositoryFiles.h"
#include "server/db/RepositoryMappings.h"
#include "server/db/RepositoryTables.h"
#include "server/db/RepositoryTagPairs.h"

namespace tarvel {
struct UploadedFile;
}
namespace tarvel::repository {
class Account;
class ClientToServerUpdate;
}  // namespace tarvel::repository

namespace tarvel::server {

class FileStore;

// What the accounts of one repository send it. An account's permissions decide what becomes of each piece: it is done,
// noted as a proposal for the moderators, or passed over. Made for each action and used on the database's thread.
class RepositoryUploads {
public:
    RepositoryUploads(Sqlite& db, MasterDefinitions& definitions, int64_t service_id);

    struct FileOptions {
        std::optional<int64_t> free_storage;  // bytes that the repository may still grow by, when there is a limit
        std::optional<std::string> ip;        // of the uploader, when it is to be noted
    };
    // Stores the file, once for all repositories, and adds it. Throws InsufficientCredentialsException when the
    // repository is full, and whatever keeps the file from being stored. Gives the bytes that the repository has grown
    // by.
    int64_t AddFile(const repository::Account& account, const ContentChange& change, const UploadedFile& upload,
                    const FileOptions& options, const FileStore& store);

    void ProcessUpdate(const repository::Account& account, const ContentChange& change,
                       const repository::ClientToServerUpdate& update);

    int64_t GetTotalFileSize() const { return files_.GetTotalSize(); }

private:
    // What an account may do with one type of content. Each level includes the ones before.
    struct Level {
        bool petition, create, overrule;
    };
    static Level GetLevel(const repository::Account& account, ContentType content_type);

    void ProcessFiles(const Level& level, const ContentChange& change, const repository::ClientToServerUpdate& update);
    void ProcessMappings(const Level& level, const ContentChange& change,
                         const repository::ClientToServerUpdate& update);
    void ProcessTagPairs(ContentType content_type, const Level& level, const ContentChange& change,
                         const repository::ClientToServerUpdate& update);

    std::vector<int64_t> FindServiceHashIds(const std::vector<Hash>& hashes);  // of those that the repository knows
    std::vector<int64_t> GetServiceHashIds(const std::vector<Hash>& hashes, int64_t timestamp);

    Sqlite& db_;
    MasterDefinitions& definitions_;
    RepositoryTables tables_;
    PetitionScores scores_;
    RepositoryFiles files_;
    RepositoryMappings mappings_;
    RepositoryTagPairs tag_parents_;
    RepositoryTagPairs tag_siblings_;
};

}  // namespace tarvel::server

#pragma once

#include <filesystem>
#include <initializer_list>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// Who keeps files where, and who deletes some there. Whoever is to use a folder asks CheckClaims first, so that nobody
// deletes what another one keeps. All of this looks at drives, so the GUI thread leaves it to a worker.

class ClientFilesManager;
class ClientOptions;

// What somebody deletes in a folder and in those below it. Each includes the ones before it.
enum class Deletes {
    NOTHING,
    IMPORTED,  // files that an import has taken from there
    PURGED,    // files that the library no longer has
    OTHERS,    // all files but the ones that he put there
};

struct Claim {
    std::string owner;     // "your backup"
    std::string use = {};  // "backup to a folder"
    std::filesystem::path path;
    Deletes deletes = Deletes::NOTHING;
    Deletes suffers_from = Deletes::NOTHING;  // the least that would take files from the owner; NOTHING: he keeps none
    bool with_subfolders = false;             // whether he keeps all that is in the folders below, too
};
using Claims = std::vector<Claim>;

// Throws VetoException if one of the owners would delete what another one keeps. Nobody is compared with himself.
void CheckClaims(const Claims& wanted, std::initializer_list<Claims> others);

Claims GetDatabaseClaims(const std::filesystem::path& folder);
Claims GetStoreClaims(const std::set<std::filesystem::path>& locations);
Claims GetBackupClaims(const std::optional<std::string>& path);
// Those of the program, its database, the file store and the backup.
Claims GetLibraryClaims(const ClientFilesManager& files, const ClientOptions& options);

// A stored object that uses folders of the user's.
class FolderUser {
public:
    virtual ~FolderUser() = default;
    virtual Claims GetClaims() const = 0;
};
// All stored objects of the type, and their claims. A damaged one is left out.
std::vector<SerialisablePtr> ReadFolderUsers(TarvelDB& db, SerialisableType type);
Claims ReadFolderClaims(TarvelDB& db, SerialisableType type);

}  // namespace tarvel::client

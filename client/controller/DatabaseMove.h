#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>

#include "foundation/runtime/system/FileTrees.h"

namespace tarvel::client {

// A move of the whole database, with the stored files that lie inside its folder, to another folder.
//
// Everything is copied and checked before anything is deleted, so a full disk, an error or a kill leaves one whole
// database. A small note in each of the two folders says which one it is; FindDatabaseMoveNotice reads it at boot.
struct DatabaseMove {
    std::filesystem::path source;
    std::filesystem::path destination;
    std::set<std::filesystem::path> locations;  // of the file store; only those inside `source` move

    // Throws VetoException when the destination cannot take the database, or the client could not work or start there.
    // Changes nothing. Waits for the disk.
    void Check() const;

    // Call while the database is closed and nobody uses the stored files. Throws with a text that says where the whole
    // database is.
    void Run(const ProgressHook& progress) const;
};

// The command that starts this program on a database folder.
std::string GetLaunchCommand(const std::filesystem::path& db_dir);

struct DatabaseMoveNotice {
    std::string text;
    bool may_start;  // false: the whole database is in the other folder
};

// What the user must be told before the client opens the database of this folder, if a move involved it.
std::optional<DatabaseMoveNotice> FindDatabaseMoveNotice(const std::filesystem::path& db_dir);

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "foundation/base/model/Keys.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// The checks that keep folders which delete things away from the library and its backup, and those that keep an export
// from overwriting what it didn't write. They look at the disk. Any thread but the database's may call them.

class ClientFilesManager;
class ClientOptions;
class ExportFolder;
class ExportPaths;
class MediaResult;

// Whether the installation or the database folder is this folder or lies in it.
bool HoldsInstallOrDatabase(const std::filesystem::path& folder);
// Whether the folder is, holds or lies in a location of the file store.
bool OverlapsFileStore(const std::filesystem::path& folder, const ClientFilesManager& files);
// Whether the folder holds the client's own backup, or lies in its folder of files: what else is beside them is no part
// of it. Only the names are compared, since the drive of the backup may be away.
bool OverlapsBackup(const std::filesystem::path& folder, const ClientOptions& options);

// Each takes the other export folders, too, of which only the names are compared.
using ExportFolders = std::vector<std::shared_ptr<ExportFolder>>;

// Where an import folder finds files of the user's, or moves them. Of these, too, only the names are compared.
struct ImportPlaces {
    std::string name;  // the import folder's
    std::vector<std::filesystem::path> folders;
    std::filesystem::path purged = {};  // where it deletes what was deleted from the library; empty: nowhere
};

// A synchronised folder loses all that was not exported to it. Throws VetoException for one that is, holds or lies in
// the installation, the database folder, the file store, the backup or another synchronised folder that is not paused,
// and for one that is or holds a place of an import folder.
void CheckFolderMayBeSynchronised(const std::filesystem::path& folder, const ClientFilesManager& files,
                                  const ClientOptions& options, const ExportFolders& others,
                                  const std::vector<ImportPlaces>& imports);
// The same rule for the import folder: throws VetoException for a place that is, or lies in, a synchronised folder that
// is not paused.
void CheckPlacesAreNotSynchronised(const ImportPlaces& places, const ExportFolders& exports);
// Throws VetoException for a folder in the file store, the backup, a synchronised folder or a purged import folder,
// where the client would delete the exported copies too.
void CheckFolderMayKeepOnlyCopies(const std::filesystem::path& folder, const ClientFilesManager& files,
                                  const ClientOptions& options, const ExportFolders& others,
                                  const std::vector<ImportPlaces>& imports);

// Whether the path is a file with this content. Returns false for a link, which may lead to the stored file itself.
bool HasContent(const std::filesystem::path& path, uintmax_t size, const Hash& hash);

// For a file that leaves the library afterwards: copies it to `wanted`, or to the next free path if anything else is
// there, which may be the only copy of a file that left earlier. An existing copy counts only if its hash is right.
// Returns false if that copy was there, and throws when a new one fails.
bool CopyWithoutOverwriting(const std::filesystem::path& source, const MediaResult& media, std::filesystem::path wanted,
                            ExportPaths& paths);

// Waits until the exported copies are on the disk, and then deletes the files from "my files".
void DeleteExportedFiles(TarvelDB& db, const std::filesystem::path& folder, const std::vector<Hash>& hashes,
                         const std::string& reason);

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "foundation/base/model/Keys.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// The checks that keep folders which delete things away from the library, and the deletion after an export. They look
// at the disk. Any thread but the database's may call them.

class ClientFilesManager;
class ExportPaths;
class MediaResult;

// Whether the installation or the database folder is this folder or lies in it.
bool HoldsInstallOrDatabase(const std::filesystem::path& folder);
// Whether the folder is, holds or lies in a location of the file store.
bool OverlapsFileStore(const std::filesystem::path& folder, const ClientFilesManager& files);

// A synchronised folder loses all that was not exported to it. Throws VetoException for one that is, holds or lies in
// the installation, the database folder or the file store.
void CheckFolderMayBeSynchronised(const std::filesystem::path& folder, const ClientFilesManager& files);
// Throws VetoException for a folder in the file store, where the client would delete the exported copies too.
void CheckFolderMayKeepOnlyCopies(const std::filesystem::path& folder, const ClientFilesManager& files);

// For a file that leaves the library afterwards: copies it to `wanted`, or to the next free path if anything else is
// there, which may be the only copy of a file that left earlier. An existing copy counts only if its hash is right.
// Returns the path, and throws when the copy fails.
std::filesystem::path CopyWithoutOverwriting(const std::filesystem::path& source, const MediaResult& media,
                                             std::filesystem::path wanted, ExportPaths& paths);

// Waits until the exported copies are on the disk, and then deletes the files from "my files".
void DeleteExportedFiles(TarvelDB& db, const std::filesystem::path& folder, const std::vector<Hash>& hashes,
                         const std::string& reason);

}  // namespace tarvel::client

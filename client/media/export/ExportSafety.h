#pragma once

#include <filesystem>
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
class ExportPaths;
class MediaResult;

// Whether the installation or the database folder is this folder or lies in it.
bool HoldsInstallOrDatabase(const std::filesystem::path& folder);
// Whether the folder is, holds or lies in a location of the file store.
bool OverlapsFileStore(const std::filesystem::path& folder, const ClientFilesManager& files);
// Whether the folder is, holds or lies in the place of the client's own backup.
bool OverlapsBackup(const std::filesystem::path& folder, const ClientOptions& options);

// A synchronised folder loses all that was not exported to it. Throws VetoException for one that is, holds or lies in
// the installation, the database folder, the file store or the backup.
void CheckFolderMayBeSynchronised(const std::filesystem::path& folder, const ClientFilesManager& files,
                                  const ClientOptions& options);
// Throws VetoException for a folder in the file store or the backup, where the client would delete the exported copies
// too.
void CheckFolderMayKeepOnlyCopies(const std::filesystem::path& folder, const ClientFilesManager& files,
                                  const ClientOptions& options);

// Whether the folder's drive finds a file under any capitals.
bool IgnoresCase(const std::filesystem::path& folder);
// The path, or with "_" for letters that its drive refuses. Drives with Windows' rules, such as most USB sticks, refuse
// some that tags often have.
std::filesystem::path GetPathOnDrive(const std::filesystem::path& path);
std::filesystem::path ReplaceRefusedLetters(const std::filesystem::path& path);
// The same for a path that is taken. If the one on the drive is taken, too, the file gets the next free one.
std::filesystem::path TakePathOnDrive(std::filesystem::path path, const MediaResult& media, ExportPaths& paths);

// Whether the path is a file with this content. Returns false for a link, which may lead to the stored file itself.
bool HasContent(const std::filesystem::path& path, uintmax_t size, const Hash& hash);
// Whether the path is a copy of the stored file. Equal size and time are enough; some drives keep only rough times.
bool IsCopyOf(const std::filesystem::path& path, const std::filesystem::path& stored_file, const Hash& hash);

// For a file that leaves the library afterwards: copies it to `wanted`, or to the next free path if anything else is
// there, which may be the only copy of a file that left earlier. An existing copy counts only if its hash is right.
// Returns the path, and throws when the copy fails.
std::filesystem::path CopyWithoutOverwriting(const std::filesystem::path& source, const MediaResult& media,
                                             std::filesystem::path wanted, ExportPaths& paths);

// Waits until the exported copies are on the disk, and then deletes the files from "my files".
void DeleteExportedFiles(TarvelDB& db, const std::filesystem::path& folder, const std::vector<Hash>& hashes,
                         const std::string& reason);

}  // namespace tarvel::client

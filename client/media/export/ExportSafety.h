#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "foundation/base/model/Keys.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// What keeps an export from overwriting what it didn't write, and the only copy of a file from being lost. Any thread
// but the database's may call these functions.

class ExportPaths;
class MediaResult;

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

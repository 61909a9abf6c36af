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

// For a file that leaves the library afterwards: copies it to `destination`, or to the next free path if anything else
// is there, which may be the only copy of a file that left earlier. `destination` is then that path. An existing copy
// counts only if its hash is right. Returns false if that copy was there, and throws when a new one fails.
bool CopyWithoutOverwriting(const std::filesystem::path& source, const MediaResult& media,
                            std::filesystem::path& destination, ExportPaths& paths);

struct ExportedFile {
    Hash hash;
    std::filesystem::path stored_file, copy;
    bool is_new = true;  // else the copy was there before
};

// Waits until the copies are on the disk of the folder, for users who pull out a stick as soon as the files seem to be
// there. Returns the copies that the disk has failed to write. They are deleted, so that the next export makes them
// anew.
std::vector<std::filesystem::path> SyncExportedFiles(const std::filesystem::path& folder,
                                                     const std::vector<ExportedFile>& files);

// Waits until the copies are on the disk of the folder, and then deletes the files from "my files". Each copy is read
// back before, since the system tells only one program, and only once, that a disk failed to write. Throws when that
// happened; those files stay.
void DeleteExportedFiles(TarvelDB& db, const std::filesystem::path& folder, const std::vector<ExportedFile>& files,
                         const std::string& reason);

std::string DescribeLostCopies(const std::vector<std::filesystem::path>& copies);

}  // namespace tarvel::client

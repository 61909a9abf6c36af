#pragma once

#include <filesystem>

#include "foundation/base/Bytes.h"

namespace tarvel::server {

// Where the server keeps the bytes of repository files, their thumbnails and every update file: in one folder tree,
// named by their hashes. Any thread may call it; the database's thread writes the files.
class FileStore {
public:
    explicit FileStore(std::filesystem::path files_dir) : files_dir_(std::move(files_dir)) {}

    void CreateFolders() const;

    // Where the file is or would be.
    std::filesystem::path GetExpectedFilePath(const Hash& hash) const;
    std::filesystem::path GetExpectedThumbnailPath(const Hash& hash) const;

    // Throw NotFoundException when there is none.
    std::filesystem::path GetFilePath(const Hash& hash) const;
    std::filesystem::path GetThumbnailPath(const Hash& hash) const;

private:
    const std::filesystem::path files_dir_;
};

}  // namespace tarvel::server

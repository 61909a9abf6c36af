#pragma once

#include <filesystem>
#include <memory>

#include "foundation/base/Bytes.h"

namespace tarvel {
class TemporaryFile;
struct UploadedFile;
}  // namespace tarvel

namespace tarvel::server {

// Where the server keeps the bytes of repository files, their thumbnails and every update file: in one folder tree,
// named by their hashes. Any thread may call it; the database's thread writes the files.
class FileStore {
public:
    explicit FileStore(std::filesystem::path files_dir) : files_dir_(std::move(files_dir)) {}

    // Call it at each start. It also deletes uploads that a crash left behind.
    void CreateFolders() const;

    // Where uploads are received.
    const std::filesystem::path& GetUploadFolder() const { return files_dir_; }
    // Flushes an upload to the disk. Takes as long as the file is large, so the request's thread does it; the database
    // then only has to Store the upload. Throws when it fails.
    static void Flush(const TemporaryFile& upload);

    // Puts an upload of that folder and its thumbnail in their places, unless they are there. Throws when that fails.
    void Store(const UploadedFile& upload) const;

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

#include "server/FileStore.h"

#include "foundation/base/Collections.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::server {

void FileStore::CreateFolders() const {
    for (const std::string& prefix : IterateHexPrefixes()) std::filesystem::create_directories(files_dir_ / prefix);
}

std::filesystem::path FileStore::GetExpectedFilePath(const Hash& hash) const {
    std::string name = hash.ToHex();
    return files_dir_ / name.substr(0, 2) / name;
}

std::filesystem::path FileStore::GetExpectedThumbnailPath(const Hash& hash) const {
    return GetExpectedFilePath(hash) += ".thumbnail";
}

std::filesystem::path FileStore::GetFilePath(const Hash& hash) const {
    std::filesystem::path path = GetExpectedFilePath(hash);
    if (!std::filesystem::exists(path)) throw NotFoundException("File not found!");
    return path;
}

std::filesystem::path FileStore::GetThumbnailPath(const Hash& hash) const {
    std::filesystem::path path = GetExpectedThumbnailPath(hash);
    if (!std::filesystem::exists(path)) throw NotFoundException("Thumbnail not found!");
    return path;
}

}  // namespace tarvel::server

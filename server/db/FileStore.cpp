#include "server/db/FileStore.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include "foundation/base/Collections.h"
#include "foundation/base/Exceptions.h"
#include "foundation/network/http/UploadedFile.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel::server {

void FileStore::CreateFolders() const {
    for (const std::string& prefix : IterateHexPrefixes()) std::filesystem::create_directories(files_dir_ / prefix);
    for (const auto& entry : std::filesystem::directory_iterator(files_dir_)) {
        if (entry.is_regular_file()) std::filesystem::remove(entry.path());
    }
}

void FileStore::Flush(const TemporaryFile& upload) {
    const FileDescriptor file(open(upload.path().c_str(), O_RDONLY | O_CLOEXEC));
    if (!file || fsync(file.get()) != 0) {
        throw TarvelException(std::string("The upload could not be written to the disk: ") + strerror(errno));
    }
}

void FileStore::Store(const UploadedFile& upload) const {
    std::filesystem::path path = GetExpectedFilePath(upload.hash);
    if (!std::filesystem::exists(path)) {
        upload.file->MoveTo(path);
        SyncFile(path);  // with its name: after a power cut, the next start would delete it as a leftover
    }
    std::filesystem::path thumbnail_path = GetExpectedThumbnailPath(upload.hash);
    if (upload.thumbnail && !std::filesystem::exists(thumbnail_path)) WriteFile(thumbnail_path, *upload.thumbnail);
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

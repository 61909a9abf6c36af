#include "client/media/export/ExportSafety.h"

#include <cerrno>
#include <sys/stat.h>

#include "client/core/ClientConstants.h"
#include "client/core/options/ClientOptions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/export/ExportPaths.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Collections.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr size_t FILES_PER_DELETE = 64;

bool Overlap(const fs::path& a, const fs::path& b) {
    return PathIsSameOrInside(a, b) || PathIsSameOrInside(b, a);
}

// Makes and deletes an empty file, since only that tells whether a drive allows the name.
bool CanHoldFile(const fs::path& path) {
    if (mknod(path.c_str(), S_IFREG | 0600, 0) != 0) return errno == EEXIST;
    fs::remove(path);
    return true;
}

}  // namespace

bool HoldsInstallOrDatabase(const fs::path& folder) {
    return PathIsSameOrInside(GetInstallation().base_dir, folder) || PathIsSameOrInside(GetDatabaseFolder(), folder);
}

bool OverlapsFileStore(const fs::path& folder, const ClientFilesManager& files) {
    return std::ranges::any_of(files.GetCurrentFileLocations(),
                               [&](const fs::path& location) { return Overlap(folder, location); });
}

bool OverlapsBackup(const fs::path& folder, const ClientOptions& options) {
    const auto backup = options.GetNoneableString("backup_path");
    return backup && Overlap(folder, *backup);
}

void CheckFolderMayBeSynchronised(const fs::path& folder, const ClientFilesManager& files,
                                  const ClientOptions& options) {
    if (Overlap(folder, GetInstallation().base_dir) || Overlap(folder, GetDatabaseFolder()) ||
        OverlapsFileStore(folder, files)) {
        throw VetoException(
            "You cannot synchronise a folder that includes, or lies in, your install, database or file storage "
            "directories! Everything else in a synchronised folder is deleted.");
    }
    if (OverlapsBackup(folder, options)) {
        throw VetoException(
            "You cannot synchronise a folder that includes, or lies in, your backup! Everything else in a synchronised "
            "folder is deleted.");
    }
}

void CheckFolderMayKeepOnlyCopies(const fs::path& folder, const ClientFilesManager& files,
                                  const ClientOptions& options) {
    for (const fs::path& location : files.GetCurrentFileLocations()) {
        if (PathIsSameOrInside(folder, location)) {
            throw VetoException("You cannot export into the client's own file storage and then delete the files!");
        }
    }
    const auto backup = options.GetNoneableString("backup_path");
    if (backup && PathIsSameOrInside(folder, *backup)) {
        throw VetoException(
            "You cannot export into your backup and then delete the files! The next backup would "
            "delete the exported ones too.");
    }
}

fs::path ReplaceRefusedLetters(const fs::path& path) {
    std::string name = path.filename();
    std::ranges::replace_if(name, [](char letter) { return HasText("\\:*?\"<>|", {&letter, 1}); }, '_');
    return path.parent_path() / name;
}

fs::path GetPathOnDrive(const fs::path& path) {
    const fs::path replacement = ReplaceRefusedLetters(path);
    return replacement == path || CanHoldFile(path) ? path : replacement;
}

bool IgnoresCase(const fs::path& folder) {
    try {
        const TemporaryFile file = GetTempPath({}, folder);
        std::string name = file.path().filename();
        name.front() = 'T';
        return fs::exists(folder / name);
    } catch (const TarvelException&) {
        return false;  // nothing can be written there
    }
}

fs::path TakePathOnDrive(fs::path path, const MediaResult& media, ExportPaths& paths) {
    for (;; path = paths.TakeFreePath(media)) {
        fs::path path_on_drive = GetPathOnDrive(path);
        if (path_on_drive == path || paths.Take(path_on_drive)) return path_on_drive;
    }
}

bool HasContent(const fs::path& path, uintmax_t size, const Hash& hash) {
    return fs::is_regular_file(fs::symlink_status(path)) && fs::file_size(path) == size &&
           GetHashFromPath(path) == hash;
}

bool IsCopyOf(const fs::path& path, const fs::path& stored_file, const Hash& hash) {
    std::error_code missing;
    return !fs::is_symlink(path) &&
           (HaveSameSizeAndTime(stored_file, path) || HasContent(path, fs::file_size(stored_file, missing), hash));
}

fs::path CopyWithoutOverwriting(const fs::path& source, const MediaResult& media, fs::path wanted, ExportPaths& paths) {
    for (; fs::exists(fs::symlink_status(wanted)); wanted = TakePathOnDrive(paths.TakeFreePath(media), media, paths)) {
        if (HasContent(wanted, fs::file_size(source), media.GetHash())) return wanted;
    }
    CopyFile(source, wanted, OnDisk::LATER);
    return wanted;
}

void DeleteExportedFiles(TarvelDB& db, const fs::path& folder, const std::vector<Hash>& hashes,
                         const std::string& reason) {
    if (hashes.empty()) return;
    SyncDisk(folder);
    for (const std::vector<Hash>& chunk : SplitListIntoChunks(hashes, FILES_PER_DELETE)) {
        const ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes(chunk.begin(), chunk.end()),
                                   ReplaceInvalidUTF8(reason));
        WriteContentUpdatesSynchronous(db, {{LOCAL_FILE_SERVICE_KEY, {update}}});
    }
}

}  // namespace tarvel::client

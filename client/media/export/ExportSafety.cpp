#include "client/media/export/ExportSafety.h"

#include "client/core/ClientConstants.h"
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

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr size_t FILES_PER_DELETE = 64;

bool Overlap(const fs::path& a, const fs::path& b) {
    return PathIsSameOrInside(a, b) || PathIsSameOrInside(b, a);
}

// Returns false for a link, which may lead to the stored file itself.
bool IsCopyOf(const fs::path& path, const fs::path& source, const Hash& hash) {
    return fs::is_regular_file(fs::symlink_status(path)) && fs::file_size(path) == fs::file_size(source) &&
           GetHashFromPath(path) == hash;
}

}  // namespace

bool HoldsInstallOrDatabase(const fs::path& folder) {
    return PathIsSameOrInside(GetInstallation().base_dir, folder) || PathIsSameOrInside(GetDatabaseFolder(), folder);
}

bool OverlapsFileStore(const fs::path& folder, const ClientFilesManager& files) {
    return std::ranges::any_of(files.GetCurrentFileLocations(),
                               [&](const fs::path& location) { return Overlap(folder, location); });
}

void CheckFolderMayBeSynchronised(const fs::path& folder, const ClientFilesManager& files) {
    if (Overlap(folder, GetInstallation().base_dir) || Overlap(folder, GetDatabaseFolder()) ||
        OverlapsFileStore(folder, files)) {
        throw VetoException(
            "You cannot synchronise a folder that includes, or lies in, your install, database or file storage "
            "directories! Everything else in a synchronised folder is deleted.");
    }
}

void CheckFolderMayKeepOnlyCopies(const fs::path& folder, const ClientFilesManager& files) {
    for (const fs::path& location : files.GetCurrentFileLocations()) {
        if (PathIsSameOrInside(folder, location)) {
            throw VetoException("You cannot export into the client's own file storage and then delete the files!");
        }
    }
}

fs::path CopyWithoutOverwriting(const fs::path& source, const MediaResult& media, fs::path wanted, ExportPaths& paths) {
    for (; fs::exists(fs::symlink_status(wanted)); wanted = paths.TakeFreePath(media)) {
        if (IsCopyOf(wanted, source, media.GetHash())) return wanted;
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

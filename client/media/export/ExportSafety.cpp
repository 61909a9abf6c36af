#include "client/media/export/ExportSafety.h"

#include "client/core/ClientConstants.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/export/DriveNames.h"
#include "client/media/export/ExportPaths.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/Collections.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr size_t FILES_PER_DELETE = 64;

}  // namespace

bool HasContent(const fs::path& path, uintmax_t size, const Hash& hash) {
    return fs::is_regular_file(fs::symlink_status(path)) && fs::file_size(path) == size &&
           GetHashFromPath(path) == hash;
}

bool CopyWithoutOverwriting(const fs::path& source, const MediaResult& media, fs::path wanted, ExportPaths& paths) {
    for (; fs::exists(fs::symlink_status(wanted)); wanted = TakeFreePathOnDrive(media, paths)) {
        if (HasContent(wanted, fs::file_size(source), media.GetHash())) return false;
    }
    CopyFile(source, wanted, OnDisk::LATER);
    MakeFileWritable(wanted);
    return true;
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

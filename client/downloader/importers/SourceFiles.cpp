#include "client/downloader/importers/SourceFiles.h"

#include <cerrno>
#include <cstring>
#include <unistd.h>

#include <fmt/format.h>

#include "client/core/import_options/FilenameTaggingOptions.h"
#include "client/core/options/ClientPaths.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/store/FileStoreFolders.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

bool IsFile(const fs::path& path) {
    std::error_code error;
    return fs::is_regular_file(path, error);
}

void DeleteOrThrow(const fs::path& path) {
    const std::string problem = fmt::format("Tried to delete \"{}\", but could not.", path.string());
    // DeletePath would show this reason in popups of its own.
    if (access(fs::absolute(path).parent_path().c_str(), W_OK | X_OK) != 0) {
        throw TarvelException(fmt::format("{} {}", problem, strerror(errno)));
    }
    DeletePath(path, *GetImportLegacyOptions());
    if (IsFile(path)) throw TarvelException(problem);
}

}  // namespace

std::optional<FileStamp> StampSourceFile(const fs::path& path) {
    try {
        if (IsFile(path)) return FileStamp(path);
    } catch (const std::exception&) {
        // The file has just been deleted.
    }
    return std::nullopt;
}

bool IsInFileStore(const fs::path& path) {
    // Only the folder is resolved: deleting a link to a stored file does no harm.
    const fs::path folder = fs::absolute(path).parent_path();
    return std::ranges::any_of(GetImportContext().files.GetCurrentFileLocations(),
                               [&](const fs::path& location) { return PathIsSameOrInside(folder, location); });
}

void MakeImportsDurable() {
    const ImportContext& context = GetImportContext();
    context.files.SyncNewFiles();
    context.db.CommitChanges();
}

bool OutcomeHoldsForSource(const FileSeed& seed, const std::optional<FileStamp>& stamp) {
    const fs::path path = seed.GetData();
    const std::optional<Hash> hash = seed.GetHash();
    if (!PathIsFreeToImport(path)) return false;
    if (stamp ? StampSourceFile(path) != stamp : !hash || GetHashFromPath(path) != *hash) return false;
    if (!seed.IsSuccessful()) return true;
    if (!hash) return false;

    // After a failed commit the stored file has no record, and "clear orphan files" would delete it.
    const ImportContext& context = GetImportContext();
    if (context.db.Read(action::filter_hashes, {*hash}, COMBINED_LOCAL_FILE_SERVICE_KEY).empty()) return false;
    try {
        // The copy of an earlier import may be damaged, or may have been replaced by a link to this source.
        const fs::path stored = context.files.GetFilePath(*hash);
        return seed.GetStatus() == STATUS_SUCCESSFUL_AND_NEW ? fs::file_size(stored) > 0 : IsSoundStoredFile(stored);
    } catch (const FileMissingException&) {
        return false;
    }
}

std::optional<fs::path> FindNeighbouringTextFile(const fs::path& path) {
    fs::path text_path = path.string() + ".txt";
    return IsFile(text_path) ? std::optional(text_path) : std::nullopt;
}

void DeleteSourceFile(const fs::path& path, TextFile text_file) {
    DeleteOrThrow(path);
    if (text_file == TextFile::KEEP) return;
    if (auto text_path = FindNeighbouringTextFile(path); text_path && HoldsReadableTags(*text_path)) {
        DeleteOrThrow(*text_path);
    }
}

}  // namespace tarvel::client

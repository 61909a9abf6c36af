#include "client/media/maintenance/FileMaintenanceWork.h"

#include <fstream>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/FileInspector.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr int64_t NEIGHBOUR_LIFETIME = 604800;  // a week

bool IsRepositoryUpdate(Mime mime) {
    return mime == APPLICATION_TARVEL_UPDATE_DEFINITIONS || mime == APPLICATION_TARVEL_UPDATE_CONTENT;
}

void WriteLines(const fs::path& path, const std::set<std::string>& lines, std::ios::openmode mode) {
    std::ofstream file(path, mode);
    for (const std::string& line : lines) file << line << '\n';
    if (!file.flush()) throw TarvelException("Could not write " + path.string());
}

}  // namespace

FileMaintenanceWork::FileMaintenanceWork(TarvelDB& db, ClientFilesManager& files, const ClientOptions& options,
                                         const fs::path& db_dir)
    : db_(db), files_(files), options_(options), error_folder_(db_dir / "missing_and_invalid_files") {}

FinishedMaintenanceJob::Data FileMaintenanceWork::Do(FileMaintenanceJobType job_type, const MediaResult& media,
                                                     JobKey& job_key, Counts& counts) {
    try {
        switch (job_type) {
            case REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL:
                files_.RegenerateThumbnail(media);
                return {};
            case REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL:
                if (files_.RegenerateThumbnailIfWrongSize(media).value_or(false)) ++counts.new_thumbnails;
                job_key.SetVariable(popup_text_2, "thumbs needing regen: " + ToHumanInt(counts.new_thumbnails));
                return {};
            case REGENERATE_FILE_DATA_JOB_DELETE_NEIGHBOUR_DUPES:
                files_.DeleteNeighbourDupes(media.GetHash(), media.GetMime());
                return {};
            case REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP:
                return FinishedMaintenanceJob::SimilarFilesMembership{Contains(MIMES_WE_CAN_PHASH, media.GetMime())};
            case REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE:
            case REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA:
                if (CheckIntegrity(media, job_type == REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA)) {
                    ++counts.bad_files;
                }
                job_key.SetVariable(popup_text_2, "missing or invalid files: " + ToHumanInt(counts.bad_files));
                return {};
            default:
                // The store is not locked while the file is read. If the file moves meanwhile, the job starts again
                // with its new path.
                for (fs::path path = files_.GetFilePath(media.GetHash(), media.GetMime());;) {
                    try {
                        return DoWithFile(job_type, media, path);
                    } catch (const FileMissingException&) {
                        const fs::path previous =
                            std::exchange(path, files_.GetFilePath(media.GetHash(), media.GetMime()));
                        if (path == previous) throw;
                    }
                }
        }
    } catch (const FileMissingException&) {
        return {};
    }
}

FinishedMaintenanceJob::Data FileMaintenanceWork::DoWithFile(FileMaintenanceJobType job_type, const MediaResult& media,
                                                             const fs::path& path) {
    switch (job_type) {
        case REGENERATE_FILE_DATA_JOB_FILE_METADATA:
            return RegenerateMetadata(media, path);
        case REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA:
            return RegenerateSimilarFilesMetadata(media, path);
        case REGENERATE_FILE_DATA_JOB_FIX_PERMISSIONS:
            MakeFileWritable(path);
            return {};
        case REGENERATE_FILE_DATA_JOB_OTHER_HASHES:
            if (IsRepositoryUpdate(media.GetMime())) return {};
            return GetHashesFromPath(path);
        case REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP:
            if (IsRepositoryUpdate(media.GetMime())) return {};
            return FinishedMaintenanceJob::ModifiedTimestamp{GetFileModifiedTimestamp(path)};
        default:
            return {};
    }
}

FinishedMaintenanceJob::Data FileMaintenanceWork::RegenerateMetadata(const MediaResult& media, const fs::path& path) {
    const auto read = [&]() -> std::optional<FileInfo> {
        try {
            return GetFileInfo(path, {}, true);
        } catch (const MimeException&) {
            return std::nullopt;
        } catch (const SizeException&) {  // it is empty
            return std::nullopt;
        }
    };
    const std::optional<FileInfo> info = read();
    if (!info) {
        CheckIntegrity(media, true);
        return {};
    }
    if (info->mime != media.GetMime() &&
        files_.ChangeFileExt(media.GetHash(), media.GetMime(), info->mime) == ClientFilesManager::ExtChange::COPIED) {
        db_.Write(action::file_maintenance_add_jobs_hashes, {media.GetHash()},
                  REGENERATE_FILE_DATA_JOB_DELETE_NEIGHBOUR_DUPES, GetNow() + NEIGHBOUR_LIFETIME);
    }
    return *info;
}

FinishedMaintenanceJob::Data FileMaintenanceWork::RegenerateSimilarFilesMetadata(const MediaResult& media,
                                                                                 const fs::path& path) {
    // The file may have had another type when the job was queued. A membership check is not queued for it, since
    // finishing this job would remove that check again.
    if (!Contains(MIMES_WE_CAN_PHASH, media.GetMime())) return FinishedMaintenanceJob::SimilarFilesMembership{false};
    return FileInspector(path, {.mime = media.GetMime(),
                                .perceptual_hashes = true,
                                .force_fallback = options_.GetBoolean("load_images_with_fallback_library")})
        .GetPerceptualHashes();
}

// ---- integrity

bool FileMaintenanceWork::MoveOutIfDamaged(const Hash& hash, const fs::path& path) {
    std::optional<FileStamp> stamp;
    Hash actual_hash;
    try {
        stamp.emplace(path);
        actual_hash = GetHashFromPath(path);
    } catch (const FileMissingException& error) {
        if (!fs::exists(path)) return true;   // the file has just been moved
        throw TarvelException(error.what());  // the file exists but cannot be read, so it may be intact
    }
    if (actual_hash == hash) return false;

    Print(fmt::format("Invalid file: {} actually had hash {}!", hash.ToHex(), actual_hash.ToHex()));
    MakePrivateDirectory(error_folder_);
    if (!files_.MoveOut(path, *stamp, error_folder_)) return true;
    if (!std::exchange(told_of_invalid_file_, true)) {
        ShowText(
            fmt::format("During file maintenance, a file was found to be invalid. It has been moved to {}.\n\nMore "
                        "files may be invalid, but this message will not appear again during this boot.",
                        error_folder_.string()));
    }
    return true;
}

// Deleting a record also deletes all stored copies of the file. So the record is deleted only when no copy is left,
// neither under the extension of another type nor from an import that has happened meanwhile.
bool FileMaintenanceWork::CheckIntegrity(const MediaResult& media, bool check_data) {
    const Hash& hash = media.GetHash();
    for (bool was_there = false;; was_there = true) {
        try {
            const fs::path path = files_.GetFilePath(hash, media.GetMime());
            if (!check_data || !MoveOutIfDamaged(hash, path)) return false;
        } catch (const FileMissingException&) {
            // The user may have deleted it since the job was queued, or sees it only in a repository.
            if (!IsInLibrary(hash)) return false;
            if (!was_there) Print(fmt::format("Missing file: {}!", hash.ToHex()));
            SaveURLs(media);
            if (files_.IfMissing(hash, [&] { DeleteRecord(hash); })) break;
        }
    }
    IsInLibrary(hash);  // waits until the record is deleted
    if (!std::exchange(told_of_bad_file_, true)) {
        ShowText(
            fmt::format("During file maintenance, a file was found to be missing or invalid. Its record has been "
                        "removed from the database. More information has been been written to the log, and any known "
                        "URLs for the file have been written to {}.\n\nMore files may be missing or invalid, but this "
                        "message will not appear again during this boot.",
                        error_folder_.string()));
    }
    return true;
}

bool FileMaintenanceWork::IsInLibrary(const Hash& hash) {
    return !db_.Read(action::filter_hashes, {hash}, COMBINED_LOCAL_FILE_SERVICE_KEY).empty();
}

void FileMaintenanceWork::SaveURLs(const MediaResult& media) const {
    const auto locations = media.GetLocationsManager();
    if (locations->urls.empty()) return;
    MakePrivateDirectory(error_folder_);
    WriteLines(error_folder_ / (media.GetHash().ToHex() + ".urls.txt"), locations->urls, std::ios::trunc);
    WriteLines(error_folder_ / "all_urls.txt", locations->urls, std::ios::app);
}

void FileMaintenanceWork::DeleteRecord(const Hash& hash) {
    const ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{hash}, LOST_FILE_DELETION_REASON);
    for (const ServiceKey& service_key :
         {LOCAL_FILE_SERVICE_KEY, LOCAL_UPDATE_SERVICE_KEY, TRASH_SERVICE_KEY, COMBINED_LOCAL_FILE_SERVICE_KEY}) {
        WriteContentUpdates(db_, {{service_key, {update}}});
    }
}

}  // namespace tarvel::client

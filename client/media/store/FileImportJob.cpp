#include "client/media/store/FileImportJob.h"

#include <fmt/format.h>

#include "client/media/db_actions/ImportedFile.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/FileInspector.h"
#include "foundation/files/images/ImageHandling.h"

namespace tarvel::client {

namespace {

void Report(const std::string& text) {
    if (TG::file_import_report_mode) ShowText(text);
}

std::string Describe(const FileInfo& info) {
    const auto number = [](const auto& value) { return value ? std::to_string(*value) : "none"; };
    return fmt::format("{} bytes, {}, width {}, height {}, duration {}, frames {}, audio {}, words {}", info.size,
                       mime_string_lookup[info.mime], number(info.width), number(info.height), number(info.duration),
                       number(info.num_frames), info.has_audio ? "yes" : "no", number(info.num_words));
}

}  // namespace

FileImportJob::FileImportJob(const FileImportTools& tools, std::filesystem::path temp_path,
                             std::shared_ptr<const FileImportOptions> file_import_options)
    : tools_(tools),
      temp_path_(std::move(temp_path)),
      file_import_options_(file_import_options ? std::move(file_import_options)
                                               : tools.options.GetDefaultFileImportOptions("loud")) {
    Report(fmt::format("File import job created for path {}.", temp_path_.string()));
}

ImportFileStatus FileImportJob::DoWork() {
    Report("File import job starting work.");
    ImportFileStatus result = GenerateHashAndStatus();
    if (IsNewToDB()) {
        GenerateInfo();
        CheckIsGoodToImport();
        result = Store();
    }
    Report("File import job is done, now publishing content updates");
    PubsubContentUpdates();
    return result;
}

void FileImportJob::Prepare() {
    GenerateHashAndStatus();
    if (IsNewToDB()) GenerateInfo();
}

// The status is always read again, since another import may have changed it after Prepare.
ImportFileStatus FileImportJob::GenerateHashAndStatus() {
    if (!stamp_) {
        ConvertToPngIfBmp(temp_path_);
        stamp_.emplace(temp_path_);
        hashes_ = GetHashesFromPath(temp_path_);
        Report("File import job hash: " + hashes_.sha256.ToHex());
    }
    pre_import_ = tools_.db.Read(action::hash_status, "sha256", hashes_.sha256, "file recognised");
    Report(fmt::format("File import job pre-import status: {}, {}", status_string_lookup[pre_import_.status],
                       pre_import_.note));
    return pre_import_;
}

bool FileImportJob::IsNewToDB() const {
    return pre_import_.status == STATUS_UNKNOWN ||
           (pre_import_.status == STATUS_DELETED && !file_import_options_->exclude_deleted);
}

void FileImportJob::GenerateInfo() {
    if (has_info_) return;
    const auto [width, height] = tools_.legacy_options.Load()->thumbnail_dimensions;
    FileInspector inspector(
        temp_path_,
        {.thumbnail_bounding_box = Resolution{width, height},
         .thumbnail_percentage_in = static_cast<double>(tools_.options.GetInteger("video_thumbnail_percentage_in")),
         .perceptual_hashes = true,
         .force_fallback = tools_.options.GetBoolean("load_images_with_fallback_library")});
    const Mime mime = inspector.GetMime();
    Report("File import job mime: " + std::string(mime_string_lookup[mime]));
    if (Contains(DECOMPRESSION_BOMB_IMAGES, mime) && !file_import_options_->allow_decompression_bombs) {
        Report("File import job testing for decompression bomb");
        if (inspector.IsDecompressionBomb()) {
            Report("File import job: it was a decompression bomb");
            throw DecompressionBombException("Image seems to be a Decompression Bomb!");
        }
    }
    info_ = inspector.GetFileInfo();
    Report("File import job file info: " + Describe(info_));

    Report("File import job generating thumbnail");
    thumbnail_bytes_ = inspector.GetThumbnailBytes();
    if (Contains(MIMES_WE_CAN_PHASH, mime)) {
        Report("File import job generating phashes");
        perceptual_hashes_ = inspector.GetPerceptualHashes();
        std::string list;
        for (const Bytes& hash : perceptual_hashes_) list += (list.empty() ? "" : ", ") + hash.ToHex();
        Report(fmt::format("File import job generated {} phashes: {}", perceptual_hashes_.size(), list));
    }
    Report("File import job generating other hashes");  // GetHashesFromPath has computed them already
    modified_timestamp_ = tarvel::GetFileModifiedTimestamp(temp_path_);
    has_info_ = true;
}

void FileImportJob::CheckIsGoodToImport() const {
    Report("File import job testing if good to import for file import options");
    file_import_options_->CheckFileIsValid(info_.size, info_.mime, info_.width, info_.height);
}

ImportFileStatus FileImportJob::Store() {
    auto file = std::make_shared<ImportedFile>();
    file->hashes = hashes_;
    file->info = info_;
    file->perceptual_hashes.assign(perceptual_hashes_.begin(), perceptual_hashes_.end());
    file->modified_timestamp = modified_timestamp_;
    file->archive = file_import_options_->automatic_archive;
    // An unknown file has a note only if the database has its record but the stored file is missing.
    file->was_missing = pre_import_.status == STATUS_UNKNOWN && !pre_import_.note.empty();
    try {
        ClientFilesManager::Import import(tools_.files, hashes_.sha256);
        tools_.files.AddFile(hashes_.sha256, info_.mime, temp_path_, thumbnail_bytes_, stamp_);
        const auto [status, note] = tools_.db.WriteSynchronous(action::import_file, file);
        return {status, hashes_.sha256, note};
    } catch (...) {
        // The stored file is deleted again, unless another importer has recorded it meanwhile.
        try {
            tools_.files.DeletePhysicalFiles({hashes_.sha256}, {hashes_.sha256});
        } catch (const ShutdownException&) {
            // The file stays as an orphan, which the user can clear.
        }
        throw;
    }
}

void FileImportJob::PubsubContentUpdates() {
    if (pre_import_.status != STATUS_SUCCESSFUL_BUT_REDUNDANT || !file_import_options_->automatic_archive) return;
    ContentUpdate archive(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, Hashes{hashes_.sha256});
    WriteContentUpdates(tools_.db, {{COMBINED_LOCAL_FILE_SERVICE_KEY, {archive}}});
}

}  // namespace tarvel::client

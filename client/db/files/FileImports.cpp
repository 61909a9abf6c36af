#include "client/db/files/FileImports.h"

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/URLs.h"
#include "client/db/common/Publications.h"
#include "client/media/db_actions/ImportedFile.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

void Report(const std::string& text) {
    if (TG::file_import_report_mode) ShowText(text);
}

// "2019/09/18 23:59:08, which was 5 minutes ago before this check."
std::string DescribeTime(int64_t timestamp) {
    return fmt::format("{}, which was {} before this check.", ConvertTimestampToPrettyTime(timestamp),
                       TimestampToPrettyTimeDelta(timestamp, "just", 0));
}

}  // namespace

void FileImports::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::hash_status, &FileImports::GetHashStatus, this);
    actions.Serve(action::url_statuses, &FileImports::GetURLStatuses, this);
    actions.Serve(action::import_file, &FileImports::ImportFile, this);
}

// ---- what is known of a file

ImportFileStatus FileImports::GetHashIdStatus(HashId hash_id, const std::string& prefix) {
    const Hash hash = definitions_.GetHash(hash_id);
    const std::string begin = prefix.empty() ? "" : prefix + ": ";
    auto get_reason = [&] {
        return db_
            .QueryOne<std::string>(
                "SELECT text FROM local_file_deletion_reasons CROSS JOIN texts ON reason_id = text_id WHERE hash_id = "
                "?;",
                hash_id)
            .value_or("Unknown deletion reason.");
    };
    if (db_.QueryOne<int>("SELECT 1 FROM deleted_files WHERE service_id = ? AND hash_id = ?;",
                          services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY), hash_id)) {
        const std::string reason = get_reason();
        if (reason == LOST_FILE_DELETION_REASON) {
            return {STATUS_UNKNOWN, hash, begin + "The client had lost this file. Import will go ahead."};
        }
        return {STATUS_DELETED, hash, begin + reason};
    }
    if (auto timestamp = GetTimeIn(TRASH_SERVICE_KEY, hash_id)) {
        return {
            STATUS_DELETED, hash,
            fmt::format("{}Currently in trash ({}). Sent there at {}", begin, get_reason(), DescribeTime(*timestamp))};
    }
    if (auto timestamp = GetTimeIn(COMBINED_LOCAL_FILE_SERVICE_KEY, hash_id)) {
        if (IsMissing(hash_id, hash)) {
            return {STATUS_UNKNOWN, hash,
                    begin +
                        "The client believed this file was already in the db, but it was truly missing! Import will go "
                        "ahead, in an attempt to fix the situation."};
        }
        return {STATUS_SUCCESSFUL_BUT_REDUNDANT, hash,
                fmt::format("{}Imported at {}", begin, DescribeTime(*timestamp))};
    }
    return {STATUS_UNKNOWN, hash, ""};
}

std::optional<int64_t> FileImports::GetTimeIn(const ServiceKey& service_key, HashId hash_id) {
    return db_.QueryOne<int64_t>("SELECT timestamp FROM current_files WHERE service_id = ? AND hash_id = ?;",
                                 services_.GetServiceId(service_key), hash_id);
}

bool FileImports::IsMissing(HashId hash_id, const Hash& hash) {
    auto mime = db_.QueryOne<Mime>("SELECT mime FROM files_info WHERE hash_id = ?;", hash_id);
    return mime && client_.IsFileMissing(hash, *mime);
}

ImportFileStatus FileImports::GetHashStatus(const std::string& hash_type, const Bytes& hash,
                                            const std::string& prefix) {
    std::vector<HashId> hash_ids = definitions_.FindHashIdsByType({hash}, hash_type);
    if (!hash_ids.empty()) return GetHashIdStatus(hash_ids.front(), prefix);
    if (hash_type == "sha256") return {STATUS_UNKNOWN, hash, ""};
    return {STATUS_UNKNOWN, std::nullopt, ""};
}

std::vector<ImportFileStatus> FileImports::GetURLStatuses(const std::string& url) {
    std::set<HashId> hash_ids;
    for (HashId hash_id :
         db_.SelectFromList<HashId>("SELECT hash_id FROM urls CROSS JOIN url_map USING (url_id) WHERE url IN {};",
                                    GetSearchURLs({url, client_.NormaliseURL(url)}))) {
        hash_ids.insert(hash_id);
    }
    std::vector<ImportFileStatus> statuses;
    for (HashId hash_id : hash_ids) statuses.push_back(GetHashIdStatus(hash_id, "url recognised"));
    return statuses;
}

// ---- new files

std::pair<ImportStatus, std::string> FileImports::ImportFile(const std::shared_ptr<const ImportedFile>& file) {
    Report("File import job starting db job");
    const bool is_known = definitions_.FindHashId(file->hashes.sha256).has_value();
    HashId hash_id = definitions_.GetHashId(file->hashes);
    if (!is_known) media_results_.ForgetThoseOfOtherFiles({hash_id});  // an old file's whose hash was lost, too
    auto [status, hash, note] = GetHashIdStatus(hash_id, "file recognised");
    if (status != STATUS_SUCCESSFUL_BUT_REDUNDANT || file->was_missing) {
        Record(hash_id, *file);
        status = STATUS_SUCCESSFUL_AND_NEW;
    }
    Report(fmt::format("File import job done: {} - {}", status_string_lookup[status], note));
    return {status, note};
}

void FileImports::Record(HashId hash_id, const ImportedFile& file) {
    if (!file.perceptual_hashes.empty()) {
        Report("File import job associating perceptual hashes");
        perceptual_hashes_.AssociateFile(hash_id, file.perceptual_hashes);
    }
    Report("File import job adding file info row");
    auto info = std::make_shared<FileInfoManager>();
    info->hash_id = hash_id;
    info->hash = file.hashes.sha256;
    info->size = file.info.size;
    info->mime = file.info.mime;
    info->width = file.info.width;
    info->height = file.info.height;
    info->duration = file.info.duration;
    info->num_frames = file.info.num_frames;
    info->has_audio = file.info.has_audio;
    info->num_words = file.info.num_words;
    files_.AddFilesInfo({*info}, true);
    // Somebody may hold a record from when the file was known by its hash alone, or as something else.
    auto held = media_results_.GetCache().GetMediaResultsAndMissing({hash_id}).first;
    if (!held.empty() && held.front()->GetFileInfoManager() != *info) {
        media_results_.Forget(hash_id);
        after_job_.pub_each_time(topic::new_file_info, std::make_shared<const std::set<Hash>>(std::set{info->hash}));
    }

    Report("File import job adding file to local file service");
    // It would else be the reason of a later deletion that has none of its own.
    db_.Execute("DELETE FROM local_file_deletion_reasons WHERE hash_id = ?;", hash_id);
    const int64_t now = GetNow();
    const bool was_local = files_.IsCurrent(services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY), hash_id);
    files_.AddFiles(services_.GetServiceId(LOCAL_FILE_SERVICE_KEY), {{hash_id, now}});
    std::vector<ContentUpdate> updates = {
        {CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, FileRow{file.hashes.sha256, info, now, ""}}};
    // To whoever shows the file already, a new one is in the inbox, and one from the trash is where it was.
    if (file.archive || was_local) {
        updates.emplace_back(CONTENT_TYPE_FILES, file.archive ? CONTENT_UPDATE_ARCHIVE : CONTENT_UPDATE_INBOX,
                             Hashes{file.hashes.sha256});
    }
    pub_content_updates_after_commit(after_job_, std::make_shared<const ServiceKeysToContentUpdates>(
                                                     ServiceKeysToContentUpdates{{LOCAL_FILE_SERVICE_KEY, updates}}));

    if (!file.hashes.md5.empty()) {
        db_.Execute("INSERT OR IGNORE INTO local_hashes (hash_id, md5, sha1, sha512) VALUES (?, ?, ?, ?);", hash_id,
                    file.hashes.md5, file.hashes.sha1, file.hashes.sha512);
    }
    if (file.modified_timestamp) {
        db_.Execute("REPLACE INTO file_modified_timestamps (hash_id, file_modified_timestamp) VALUES (?, ?);", hash_id,
                    *file.modified_timestamp);
    }
    Report(file.archive ? "File import job archiving new file" : "File import job inboxing new file");
    if (file.archive) {
        inbox_.ArchiveFiles({hash_id});
    } else {
        inbox_.InboxFiles({hash_id});
    }
}

}  // namespace tarvel::client

#include "client/db/maintenance/FileMaintenanceJobs.h"

#include <algorithm>

#include "client/core/Topics.h"
#include "client/db/common/ScratchFiles.h"
#include "client/media/maintenance/FileMaintenanceJobTypes.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

constexpr int MAX_FILES_AT_ONCE = 256;

}  // namespace

void FileMaintenanceJobs::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::file_maintenance_add_jobs, &FileMaintenanceJobs::Add, this);
    actions.Serve(action::file_maintenance_add_jobs_hashes,
                  [this](const std::vector<Hash>& hashes, FileMaintenanceJobType job_type, int64_t time_can_start) {
                      Add(definitions_.GetHashIds(hashes), job_type, time_can_start);
                  });
    actions.Serve(action::file_maintenance_cancel_jobs, &FileMaintenanceJobs::Cancel, this);
    actions.Serve(action::file_maintenance_clear_jobs, &FileMaintenanceJobs::Clear, this);
    actions.ServeWriting(action::file_maintenance_get_job, &FileMaintenanceJobs::GetJob, this);
    actions.Serve(action::file_maintenance_get_job_counts, &FileMaintenanceJobs::GetCounts, this);
}

// ---- the queue

void FileMaintenanceJobs::Add(const std::vector<HashId>& hash_ids, FileMaintenanceJobType job_type,
                              int64_t time_can_start) {
    FillScratchFiles(db_, hash_ids);
    for (FileMaintenanceJobType overruled : GetOverruledJobs(job_type)) {
        db_.Execute(
            "DELETE FROM file_maintenance_jobs WHERE job_type = ? AND hash_id IN (SELECT hash_id FROM "
            "mem.scratch_files);",
            overruled);
    }
    db_.Execute(
        "REPLACE INTO file_maintenance_jobs (hash_id, job_type, time_can_start) SELECT hash_id, ?, ? FROM "
        "mem.scratch_files;",
        job_type, time_can_start);
}

// With those that it does as well.
void FileMaintenanceJobs::Delete(HashId hash_id, FileMaintenanceJobType job_type) {
    std::vector<FileMaintenanceJobType> job_types = GetOverruledJobs(job_type);
    job_types.push_back(job_type);
    for (FileMaintenanceJobType type : job_types) {
        db_.Execute("DELETE FROM file_maintenance_jobs WHERE hash_id = ? AND job_type = ?;", hash_id, type);
    }
}

void FileMaintenanceJobs::Cancel(FileMaintenanceJobType job_type) {
    db_.Execute("DELETE FROM file_maintenance_jobs WHERE job_type = ?;", job_type);
}

std::map<FileMaintenanceJobType, int64_t> FileMaintenanceJobs::GetCounts() {
    std::map<FileMaintenanceJobType, int64_t> counts;
    for (auto [job_type, count] : db_.Query<FileMaintenanceJobType, int64_t>(
             "SELECT job_type, count(*) FROM file_maintenance_jobs WHERE time_can_start < ? GROUP BY job_type;",
             GetNow())) {
        counts[job_type] = count;
    }
    return counts;
}

std::set<FileMaintenanceJobType> FileMaintenanceJobs::GetDueTypes() {
    return db_.QuerySet<FileMaintenanceJobType>(
        "SELECT DISTINCT job_type FROM file_maintenance_jobs WHERE time_can_start < ?;", GetNow());
}

std::optional<std::pair<std::vector<Hash>, FileMaintenanceJobType>> FileMaintenanceJobs::GetJob(
    const std::vector<FileMaintenanceJobType>& job_types) {
    std::set<FileMaintenanceJobType> due = GetDueTypes();
    std::vector<FileMaintenanceJobType> order = job_types;
    if (order.empty()) order.assign(ALL_REGEN_JOBS_IN_PREFERRED_ORDER.begin(), ALL_REGEN_JOBS_IN_PREFERRED_ORDER.end());
    for (FileMaintenanceJobType job_type : order) {
        while (due.contains(job_type)) {
            auto hash_ids = db_.QueryList<HashId>(
                "SELECT hash_id FROM file_maintenance_jobs WHERE job_type = ? AND time_can_start < ? LIMIT ?;",
                job_type, GetNow(), MAX_FILES_AT_ONCE);
            if (hash_ids.empty()) break;
            auto hashes = definitions_.FindHashIdsToHashesByIds(hash_ids);
            // Nobody could ever do the job of a file whose hash is lost.
            for (HashId hash_id : hash_ids) {
                if (!hashes.contains(hash_id)) Delete(hash_id, job_type);
            }
            if (hashes.empty()) continue;
            std::vector<Hash> result;
            for (auto& [hash_id, hash] : hashes) result.push_back(std::move(hash));
            return std::pair(std::move(result), job_type);
        }
    }
    return std::nullopt;
}

// ---- results

void FileMaintenanceJobs::Clear(const std::vector<FinishedMaintenanceJob>& jobs) {
    std::set<Hash> changed;
    for (const FinishedMaintenanceJob& job : jobs) {
        auto hash_id = definitions_.FindHashId(job.hash);
        if (!hash_id) continue;
        if (Record(*hash_id, job)) {
            media_results_.Forget(*hash_id);
            changed.insert(job.hash);
        }
        Delete(*hash_id, job.job_type);
    }
    if (!changed.empty())
        after_job_.pub_each_time(topic::new_file_info, std::make_shared<const std::set<Hash>>(std::move(changed)));
}

bool FileMaintenanceJobs::Record(HashId hash_id, const FinishedMaintenanceJob& job) {
    if (auto info = std::get_if<FileInfo>(&job.data)) {
        RecordInfo(hash_id, *info);
        return true;
    }
    if (auto time = std::get_if<FinishedMaintenanceJob::ModifiedTimestamp>(&job.data)) {
        db_.Execute("REPLACE INTO file_modified_timestamps (hash_id, file_modified_timestamp) VALUES (?, ?);", hash_id,
                    time->seconds);
        return true;
    }
    if (auto hashes = std::get_if<FileHashes>(&job.data)) {
        db_.Execute("INSERT OR IGNORE INTO local_hashes (hash_id, md5, sha1, sha512) VALUES (?, ?, ?, ?);", hash_id,
                    hashes->md5, hashes->sha1, hashes->sha512);
    } else if (auto perceptual_hashes = std::get_if<FinishedMaintenanceJob::PerceptualHashes>(&job.data)) {
        perceptual_hashes_.SetFile(hash_id, {perceptual_hashes->begin(), perceptual_hashes->end()});
    } else if (auto membership = std::get_if<FinishedMaintenanceJob::SimilarFilesMembership>(&job.data)) {
        if (!membership->wanted) {
            // A film has never been searchable: the user related it to others by hand.
            if (perceptual_hashes_.HasFile(hash_id)) duplicates_.RemoveFile(hash_id);
            perceptual_hashes_.DeleteFiles({hash_id});
        } else if (!perceptual_hashes_.HasFile(hash_id)) {
            Add({hash_id}, REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA, 0);
        }
    }
    return false;
}

void FileMaintenanceJobs::RecordInfo(HashId hash_id, const FileInfo& info) {
    // Services count the sizes and types of their files.
    auto count = [&](int sign) {
        for (ServiceId service_id : services_.GetServiceIds(FILE_SERVICES)) {
            if (db_.QueryOne<int>("SELECT 1 FROM current_files WHERE service_id = ? AND hash_id = ?;", service_id,
                                  hash_id)) {
                counters_.AddFiles(service_id, {hash_id}, sign);
            }
        }
    };
    count(-1);
    db_.Execute(
        "REPLACE INTO files_info (hash_id, size, mime, width, height, duration, num_frames, has_audio, num_words) "
        "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?);",
        hash_id, info.size, info.mime, info.width, info.height, info.duration, info.num_frames, info.has_audio,
        info.num_words);
    count(1);
    if (std::ranges::find(TARVEL_UPDATE_FILES, info.mime) != TARVEL_UPDATE_FILES.end()) return;
    if (!db_.QueryOne<int>("SELECT 1 FROM local_hashes WHERE hash_id = ?;", hash_id)) {
        Add({hash_id}, REGENERATE_FILE_DATA_JOB_OTHER_HASHES, 0);
    }
    if (!db_.QueryOne<int>("SELECT 1 FROM file_modified_timestamps WHERE hash_id = ?;", hash_id)) {
        Add({hash_id}, REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP, 0);
    }
}

}  // namespace tarvel::client

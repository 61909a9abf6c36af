#pragma once

#include <atomic>
#include <filesystem>

#include "client/core/jobs/JobKey.h"
#include "client/media/db_actions/FinishedMaintenanceJob.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"

namespace tarvel::client {

// Does a single job of file maintenance on a single file. Owned by FilesMaintenanceManager, for one thread at a time.
class FileMaintenanceWork {
public:
    // What a run of many files has found so far, for its popup message.
    struct Counts {
        int64_t bad_files = 0;
        int64_t new_thumbnails = 0;
    };

    // Damaged files, and the URLs of those and of missing ones, go into a folder in the database's folder.
    FileMaintenanceWork(TarvelDB& db, ClientFilesManager& files, const ClientOptions& options,
                        const std::filesystem::path& db_dir);

    // Returns what the database should record. Throws DirectoryMissingException when the file's drive is not there:
    // then nothing is known of the file, and the job must wait.
    FinishedMaintenanceJob::Data Do(FileMaintenanceJobType job_type, const MediaResult& media, JobKey& job_key,
                                    Counts& counts);

private:
    using Data = FinishedMaintenanceJob::Data;

    Data RegenerateMetadata(const MediaResult& media, const std::filesystem::path& path);
    Data RegenerateSimilarFilesMetadata(const MediaResult& media, const std::filesystem::path& path);
    Data DoWithFile(FileMaintenanceJobType job_type, const MediaResult& media, const std::filesystem::path& path);
    // Returns whether the file is missing or damaged, in which case its record has been deleted.
    bool CheckIntegrity(const MediaResult& media, bool check_data);
    // Returns whether the file is no longer at this path.
    bool MoveOutIfDamaged(const Hash& hash, const std::filesystem::path& path);
    bool IsInLibrary(const Hash& hash);
    void SaveURLs(const MediaResult& media) const;
    void DeleteRecord(const Hash& hash);  // does not wait

    TarvelDB& db_;
    ClientFilesManager& files_;
    const ClientOptions& options_;
    const std::filesystem::path error_folder_;
    bool told_of_invalid_file_ = false;  // once is enough
    bool told_of_bad_file_ = false;
};

}  // namespace tarvel::client

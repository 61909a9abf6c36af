#pragma once

#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/seeds/ImportsAhead.h"
#include "client/media/store/ClientFilesManager.h"

namespace tarvel::client {

// One call of ImportFolder::DoWork, on the daemon's thread.
//
// No source file is deleted or moved before its copy is safe, nor when it has changed since its import. Such a file
// leaves the queue untouched, so that the next scan finds it again.
class ImportFolderRun {
public:
    explicit ImportFolderRun(ImportFolder& folder);
    void Run();

private:
    struct Attempt {
        std::optional<FileStamp> stamp;  // before the import
        bool is_conclusive = false;      // an error was the file's fault
    };

    void CheckAndImport();
    void ShowPopup();
    void Save();
    bool ShouldStop() const;

    void CheckFolder();
    bool IsPutAside(const std::filesystem::path& path);
    bool LiesInOwnDestination(const std::filesystem::path& folder) const;
    void ImportFiles();
    void ImportFile(const FileSeedPtr& seed);
    void WriteFilenameTags(const FileSeed& seed);

    void ActionPaths();
    void ActOnSeeds(const FileSeeds& seeds, ImportStatus status, ImportFolderAction action);
    bool MustStay(const std::filesystem::path& path, ImportStatus status) const;
    bool MayActOn(const FileSeedPtr& seed, ImportFolderAction action) const;
    bool TryToMove(const std::filesystem::path& path, const std::filesystem::path& folder);

    ImportFolder& folder_;
    ImportFolder::Settings& settings_;
    FileSeedCache& cache_;
    const JobKeyPtr job_key_;
    ImportsAhead imports_ahead_;
    bool popup_shown_ = false;
    bool needs_saving_ = false;
    bool fault_shown_ = false;

    int64_t num_imported_ = 0;
    std::vector<Hash> presentation_hashes_;
    std::map<FileSeedPtr, Attempt> attempts_;  // of this run, for seeds that await an action
    std::set<FileSeedPtr> staying_;
    std::unordered_map<std::string, bool> is_put_aside_;  // by folder, as far as asked
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/media/db_actions/FileActions.h"

namespace tarvel::client {

class ClientFilesManager;

// One run of ClientFilesManager::ClearOrphans, on a worker's thread. Whether a file is an orphan is asked again just
// before it goes; one that came within the last hour never is, since its import may still be under way.
class OrphanCleaner {
public:
    OrphanCleaner(ClientFilesManager& files, std::optional<std::filesystem::path> move_location);

    // Shows a cancellable popup. Throws at the first orphan that cannot be moved.
    void Run();

private:
    using Path = std::filesystem::path;

    void Clear();
    std::vector<Path> ListFolders(OrphanTest kind) const;
    std::vector<Path> ListFiles(const Path& folder);
    // Returns std::nullopt when the user cancels.
    std::optional<std::vector<Path>> FindOrphans(OrphanTest kind);
    bool IsOrphan(OrphanTest kind, const Path& path);
    bool Delete(OrphanTest kind, const std::vector<Path>& orphans);  // false when cancelled
    void Remove(OrphanTest kind, const Path& path, const std::function<void()>& remove) const;
    void MoveAway(const Path& path) const;
    void Show(const std::string& text) { job_key_->SetVariable(popup_text_1, text); }

    ClientFilesManager& files_;
    const std::optional<Path> move_location_;
    const JobKeyPtr job_key_;
    int64_t num_new_ = 0;      // files that would be orphans if they were older
    int64_t num_missing_ = 0;  // folders
};

}  // namespace tarvel::client

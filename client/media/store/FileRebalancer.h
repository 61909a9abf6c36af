#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "client/core/jobs/JobKey.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/store/FileStoreFolders.h"

namespace tarvel::client {

class ClientFilesManager;

struct FolderMove {
    std::string prefix;
    std::filesystem::path source;
    std::filesystem::path destination;
    bool operator==(const FolderMove&) const = default;
};

// Returns the next move towards the ideal locations: a random folder of files from a location that has too many to one
// that has too few, or else a folder of thumbnails. Returns std::nullopt when everything is where it should be.
std::optional<FolderMove> FindRebalanceMove(const FileStoreFolders& folders, const IdealLocations& ideal);

// One run of ClientFilesManager::Rebalance, on a worker's thread. Each folder is copied and read back while others use
// the store, which is locked only to finish the move.
class FileRebalancer {
public:
    FileRebalancer(ClientFilesManager& files, JobKeyPtr job_key) : files_(files), job_key_(std::move(job_key)) {}

    // Throws the error of the first move that fails; its files are then where they were.
    void Run();

private:
    void Move(const FolderMove& move);
    void Show(const std::string& text);
    std::optional<FolderMove> FindRecovery() const;
    void Recover(const FolderMove& recovery);

    ClientFilesManager& files_;
    const JobKeyPtr job_key_;
};

}  // namespace tarvel::client

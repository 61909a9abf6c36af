#pragma once

#include "client/media/export/ExportFolder.h"
#include "client/media/export/ExportPaths.h"

namespace tarvel::client {

// One export of an ExportFolder, on the daemon's thread. Nothing is deleted, in the folder or in the library, unless
// every file has had its turn.
class ExportFolderRun {
public:
    // Throws for a path or a phrase that cannot be used.
    ExportFolderRun(const ExportFolder& folder, const ExportTools& tools);

    // Returns early when the user pauses export folders. Throws its errors, and ShutdownException. A synchronised
    // folder is marked if it may be, and then the id of a first marker is added.
    void Run(std::vector<Bytes>& marker_ids);

    // The files in the folder that a run would delete or overwrite now: none in a regular one, which leaves alone what
    // the library does not have.
    std::vector<std::filesystem::path> FindThreatened() const;

private:
    using Path = std::filesystem::path;

    bool ShouldStop() const;
    std::optional<std::vector<std::shared_ptr<MediaResult>>> ReadMediaResults(
        const std::function<bool()>& should_stop) const;  // nullopt: stopped
    void FindLookAlikes(const std::vector<std::shared_ptr<MediaResult>>& media_results);
    void MarkFolder(const std::vector<Path>& files, const std::vector<std::shared_ptr<MediaResult>>& media_results,
                    std::vector<Bytes>& marker_ids) const;
    bool HoldsAnyOf(const std::vector<std::shared_ptr<MediaResult>>& media_results) const;
    bool IsCopyOf(const Path& path, const Path& stored_file, const MediaResult& media) const;
    void ExportFile(const MediaResult& media);
    void Copy(const Path& source, const MediaResult& media, const Path& destination);
    bool MayReplace(const Path& path) const;
    void DeleteUnwanted(const std::vector<Path>& previous_paths) const;

    const std::string name_;
    const ExportFolder::Settings& settings_;
    const ExportTools& tools_;
    ExportPaths paths_;  // the taken paths are the wanted ones
    // Size and time do not tell these files from others that are exported, as with scans and icons.
    std::set<Hash> look_alikes_;
    std::set<int64_t> common_sizes_;
    std::vector<Hash> exported_;
    int64_t num_copied_ = 0;
    int num_failures_ = 0;
};

}  // namespace tarvel::client

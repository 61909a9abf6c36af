#pragma once

#include <filesystem>
#include <functional>
#include <initializer_list>
#include <string_view>

#include "client/db/common/FamilyTools.h"
#include "client/db/duplicates/DuplicateGroups.h"
#include "client/db/upgrade/VersionStep.h"
#include "client/media/db_actions/MaintenanceActions.h"

namespace tarvel::client {

// Brings the tables, the folders and the options of an older library one version further, within the caller's
// transaction. A step that fails runs again at the next start, so what it does to folders may be done already.
class VersionSteps : FamilyTools {
public:
    VersionSteps(const FamilyTools& tools, const VersionStep& step, std::filesystem::path db_dir, Publisher& publisher,
                 DuplicateGroups& duplicates)
        : FamilyTools(tools), step_(step), db_dir_(std::move(db_dir)), publisher_(publisher), duplicates_(duplicates) {}

    void Run();

private:
    void ChangeTables();

    void IndexTagCaches();
    void AddTimestampsToNamedObjects();
    void MoveIdealLocations();
    void DeleteResizedThumbnails();
    void DeleteLeftoverResizedThumbnails();
    void ReplaceRemovedDefaultGUG();
    void FillLocalTagsCache();
    void ConvertAlternatesAndFalsePositives();
    void ConvertDuplicates();
    void ConvertPotentialDuplicates();
    void SetComparisonScores();
    void MoveSimilarFilesJobs();
    void AddHasAudio();
    void MoveDefaultCollect();
    void RenameLocalTags();
    void FollowPublicTagRepository();

    void SetSubtext(std::string text);
    void Create(std::initializer_list<std::string_view> tables);  // as they are today, unless they exist
    void CreateDuplicateTables();
    bool HasTable(const std::string& name);
    void ChangeOptions(const std::function<void(ClientOptions&)>& change);
    void QueueJobsForLocalFiles(FileMaintenanceJobType job_type, const std::string& condition);
    // Calls `convert` with the groups of the smaller and the larger file of each old pair, and deletes those pairs.
    void ConvertOldPairs(DuplicateType type, const std::function<void(MediaId, MediaId)>& convert);

    const VersionStep& step_;
    const std::filesystem::path db_dir_;
    Publisher& publisher_;
    DuplicateGroups& duplicates_;
};

}  // namespace tarvel::client

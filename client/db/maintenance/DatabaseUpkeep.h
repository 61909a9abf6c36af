#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/db/common/FamilyTools.h"
#include "client/db/files/ServiceFiles.h"
#include "client/db/objects/StoredObjects.h"
#include "client/db/similarity/PerceptualHashes.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/runtime/database/DatabaseConnection.h"

namespace tarvel::client {

// Keeps the database quick, small and consistent: what SQLite knows of its tables, unused space, leftovers of earlier
// faults. The controller calls it while the client is idle or ends, the user at any time. Owned by the database and
// used on its thread.
class DatabaseUpkeep : FamilyTools {
public:
    DatabaseUpkeep(const FamilyTools& tools, DatabaseConnection& connection, Publisher& publisher, ServiceFiles& files,
                   PerceptualHashes& perceptual_hashes, StoredObjects& objects)
        : FamilyTools(tools),
          connection_(connection),
          publisher_(publisher),
          files_(files),
          perceptual_hashes_(perceptual_hashes),
          objects_(objects) {}

    void ServeActions(ActionHandlers& actions);

    // Reads the files, so that the system has them at hand: the two that searches use most, or all of them for the
    // processing of updates. Leaves the connection closed. Whether it came to the end, or to all that the memory holds.
    bool LoadIntoDiskCache(std::optional<int64_t> stop_time, std::optional<int64_t> caller_limit = std::nullopt,
                           bool for_processing = false);

private:
    struct Table {
        std::string schema;
        std::string name;
    };
    struct File {
        std::string schema;
        std::filesystem::path path;
    };

    std::vector<std::string> GetDueWork(std::optional<int64_t> stop_time);

    // Small tables are analysed while they are listed.
    std::vector<Table> GetTablesDue(bool force);
    void AnalyzeTable(const Table& table);
    void Analyze(MaintenanceMode mode, std::optional<int64_t> stop_time, bool force);

    std::vector<File> GetFiles();  // all but the temporary ones
    std::vector<File> GetFilesDue(bool force);
    void Vacuum(MaintenanceMode mode, std::optional<int64_t> stop_time, bool force);
    void StopVacuuming();

    void CheckIntegrity();
    void ClearOrphanFileRecords();
    void ClearOrphanTables();
    void CullViewingStatistics();

    int64_t GetLastShutdownWorkTime();
    void SetLastShutdownWorkTime(int64_t time);

    // Shows a modal job. If it has not finished when the returned pointer is released, it is shown as failed, since its
    // dialog blocks all other windows.
    JobKeyPtr ShowJob(const std::string& title);
    void ShowStep(JobKey& job_key, const std::string& text);
    static void End(JobKey& job_key, const std::string& text = "done!");

    DatabaseConnection& connection_;
    Publisher& publisher_;
    ServiceFiles& files_;
    PerceptualHashes& perceptual_hashes_;
    StoredObjects& objects_;
};

}  // namespace tarvel::client

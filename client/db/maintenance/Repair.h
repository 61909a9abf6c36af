#pragma once

#include <set>
#include <string>

#include "client/db/common/FamilyTools.h"
#include "client/db/common/Schema.h"
#include "client/db/objects/StoredObjects.h"

namespace tarvel::client {

// Looks at each start whether all tables are there and all files of one moment, before anything relies on them. A file
// may be lost, or replaced by one from a backup. The user is told, and may end the program instead, before anything is
// made anew.
class Repair : FamilyTools {
public:
    Repair(const FamilyTools& tools, DatabaseConnection& connection, StoredObjects& objects)
        : FamilyTools(tools), connection_(connection), objects_(objects) {}

    // These are the caches that the caller must regenerate.
    struct Lost {
        bool tag_caches = false;
        bool similar_files_tree = false;
    };
    // Throws DBException when something is lost that nothing can replace.
    Lost Run();
    // Prevents the reuse of ids whose rows the master file has lost. It does not write.
    void ReserveUsedIds();

private:
    void CheckMaster();
    void CheckServices();
    int CheckVersion();
    void RepairMain();  // when no update has yet to make some of its tables
    std::set<std::string> CheckMoments(int version);
    void BringToOneMoment(const std::set<std::string>& schemas, Lost& lost);
    bool HasTables(const std::string& schema);
    bool WasRescued(const std::string& schema);
    void RecoverSimilarFiles();
    void RecoverFiles();
    void RecoverNewerMappings(ServiceId tag_service_id);
    void ReplaceLostTexts();
    void ReserveIdsOfLostServices();
    void RepairLocalHashes();
    bool RepairMappings();
    void RecoverMappings(ServiceId tag_service_id, const std::set<std::string>& lost_tables);
    void RepairCaches(int version, Lost& lost);
    bool RepairTagCaches(int version);
    void RepairOptions();
    void SearchAllForSimilarFilesAgain();
    // Shows a message with the problem, the missing tables, the effect of continuing, and the alternative.
    void Tell(const std::string& problem, const std::set<std::string>& tables, const std::string& effect);

    DatabaseConnection& connection_;
    StoredObjects& objects_;
};

}  // namespace tarvel::client

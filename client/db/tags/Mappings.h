#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/common/Schema.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

// Changes to the tags of files on one service. Whatever their order in a list, they are made in the order of the
// fields.
struct MappingsChanges {
    struct Mapping {
        TagId tag_id;
        std::vector<HashId> hash_ids;
    };
    struct Petition {
        TagId tag_id;
        std::vector<HashId> hash_ids;
        int64_t reason_id;
    };

    std::vector<Mapping> add;
    std::vector<Mapping> remove;
    std::vector<Mapping> pend;
    std::vector<Mapping> rescind_pend;
    std::vector<Petition> petition;
    std::vector<Mapping> rescind_petition;
};

// Which files have which tags, and the copies and counts of that which searches use. Owned by the database and used on
// its thread. Every change of a mapping comes through here, so all of this is true after each job:
//
// - A file service with caches has, for each tag service, a table of its current files, the mappings of just these
//   files, and the number of them that have each tag. The names come from GenerateSpecificMappingsCacheTableNames, the
//   services from ServiceTables::GetCachedFileServiceIds. IPFS services and "all known files" have none.
// - Each tag service has the number of files with each tag, whatever their service
//   (GenerateCombinedFilesMappingsCacheTableName).
// - A tag has a row of counts only while one of them is above 0.
// - A tag is not both current and pending for a file on one service.
// - "local_tags_cache" has the text of every tag that is current on a file in "all local files".
class Mappings : FamilyTools {
public:
    Mappings(const FamilyTools& tools, Publisher& publisher) : FamilyTools(tools), publisher_(publisher) {}

    void ServeActions(ActionHandlers& actions);

    void UpdateMappings(ServiceId tag_service_id, const MappingsChanges& changes);
    // Clears the deletion records of these mappings.
    void ForgetDeleted(ServiceId tag_service_id, const std::vector<MappingsChanges::Mapping>& mappings);

    // These update the caches for the files in mem.scratch_files (see ScratchFiles.h), which have just entered or left
    // the file service.
    void AddScratchFiles(ServiceId file_service_id);
    void DeleteScratchFiles(ServiceId file_service_id);

    // Regenerates all mappings caches and counts. After a cancel, the remaining ones are unchanged.
    void RegenerateCaches(bool cancellable);

private:
    // One step works on mem.given_mappings. Those of them that it really changes go into mem.changed_mappings, and how
    // many files each of their tags gains or loses somewhere into mem.changed_tags.
    void Give(const std::vector<MappingsChanges::Mapping>& mappings);
    void CreateScratchTables();
    bool SelectThoseOfScratchFiles(const std::string& table);
    bool SelectThoseIn(const std::string& table);
    bool SelectThoseNotIn(const std::string& table);
    void InsertSelected(ServiceId tag_service_id, ContentStatus status);
    void RemoveSelected(ServiceId tag_service_id, ContentStatus status);
    // `mappings` names a table that holds all or some of the selected mappings.
    void InsertIntoCaches(ServiceId file_service_id, ServiceId tag_service_id, ContentStatus status,
                          const std::string& mappings);
    void RemoveFromCaches(ServiceId file_service_id, ServiceId tag_service_id, ContentStatus status,
                          const std::string& mappings);
    int64_t DeleteSelectedFrom(const std::string& table);
    void RemoveGivenPetitions(ServiceId tag_service_id);
    bool CountTags(const std::string& mappings);
    void AddToCounts(const std::string& table, ContentStatus status, int sign);
    void AddToTagsAndFiles(ServiceId tag_service_id, int sign);

    bool IsAllLocalFiles(ServiceId file_service_id);
    void AddLocalTags();
    void RemoveLocalTags();

    void GenerateSpecificCaches(ServiceId file_service_id, ServiceId tag_service_id);
    void GenerateCombinedFilesCache(ServiceId tag_service_id);
    void GenerateLocalTagsCache();

    Publisher& publisher_;
};

}  // namespace tarvel::client

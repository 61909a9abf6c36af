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

    // These update the caches for files that have just entered or left the file service.
    void AddFiles(ServiceId file_service_id, const std::vector<HashId>& hash_ids);
    void DeleteFiles(ServiceId file_service_id, const std::vector<HashId>& hash_ids);

    // Regenerates all mappings caches and counts. After a cancel, the remaining ones are unchanged.
    void RegenerateCaches(bool cancellable);

private:
    // A table in memory by which one function hands its rows to others. There is one of each name, so that statements
    // on it are compiled once: the rows are there until the function that returned it is called again.
    struct ScratchTable {
        const char* name;
        int64_t num_rows;
    };
    void CreateScratchTables();
    // These two return mappings: tag_id and hash_id.
    ScratchTable FillGivenMappings(const std::vector<MappingsChanges::Mapping>& mappings);
    ScratchTable FillChangedMappings(const std::string& select);
    // Returns how many mappings each tag has among the given ones: tag_id and number.
    ScratchTable FillChangedTags(const std::string& mappings);

    // These add the status to the given mappings that lack it, or take it from those that have it.
    void Insert(const ScratchTable& given, ServiceId tag_service_id, ContentStatus status);
    void Remove(const ScratchTable& given, ServiceId tag_service_id, ContentStatus status);
    void RemovePetitions(const ScratchTable& given, ServiceId tag_service_id);
    // `mappings` names a table with those of the changed mappings whose files are on the file service.
    void InsertIntoCaches(const std::string& mappings, ServiceId file_service_id, ServiceId tag_service_id,
                          ContentStatus status);
    void RemoveFromCaches(const ScratchTable& changed, const std::string& mappings, ServiceId file_service_id,
                          ServiceId tag_service_id, ContentStatus status);
    int64_t DeleteFrom(const std::string& table, const ScratchTable& mappings);
    void AddToCounts(const std::string& table, const ScratchTable& tags, ContentStatus status, int sign);
    void AddToTagsAndFiles(const ScratchTable& changed, const ScratchTable& tags, ServiceId tag_service_id, int sign);

    bool IsAllLocalFiles(ServiceId file_service_id);
    void AddLocalTags(const ScratchTable& tags);
    void RemoveLocalTags(const ScratchTable& tags);

    void GenerateSpecificCaches(ServiceId file_service_id, ServiceId tag_service_id);
    void GenerateCombinedFilesCache(ServiceId tag_service_id);
    void GenerateLocalTagsCache();

    Publisher& publisher_;
};

}  // namespace tarvel::client

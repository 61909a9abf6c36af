#pragma once

#include <map>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/files/MediaResults.h"
#include "client/db/tags/Mappings.h"
#include "client/media/db_actions/RepositoryActions.h"

namespace tarvel::client {

// What waits for its upload to a service: mappings, files, tag siblings and parents, and petitions to delete any of
// them. Owned by the database and used on its thread.
class PendingContent : FamilyTools {
public:
    PendingContent(const FamilyTools& tools, Mappings& mappings, MediaResults& media_results)
        : FamilyTools(tools), mappings_(mappings), media_results_(media_results) {}

    void ServeActions(ActionHandlers& actions);

    // Returns the next batch of pending content, small enough for one request. It stays pending until the server
    // accepts it.
    PendingUpload GetNext(const ServiceKey& service_key, const WithheldContent& withheld);
    std::map<ServiceKey, std::map<ServiceInfo, int64_t>> Count();
    // How much of these kinds would be added again that was deleted from the repository.
    std::map<ServiceInfo, int64_t> CountDeleted(const ServiceKey& service_key, const std::set<ServiceInfo>& kinds);

    // Discards all pending content of the service.
    void Delete(const ServiceKey& service_key);

private:
    using Update = repository::ClientToServerUpdate;

    std::string GetCondition(ServiceId service_id, ServiceInfo kind, const WithheldContent& withheld);
    void AddMappings(Update& update, ServiceId service_id, const WithheldContent& withheld);
    void AddPairs(Update& update, ServiceId service_id, const WithheldContent& withheld);
    void AddFilePetitions(Update& update, ServiceId service_id);
    std::vector<MappingsChanges::Mapping> GetMappings(const std::string& table);

    Mappings& mappings_;
    MediaResults& media_results_;
};

}  // namespace tarvel::client

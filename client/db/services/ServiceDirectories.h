#pragma once

#include <set>
#include <string>
#include <vector>

#include "client/core/db_actions/ServiceActions.h"
#include "client/db/common/FamilyTools.h"

namespace tarvel::client {

// The names of files on a service, and its directories: what an IPFS daemon calls them. Owned by the database and used
// on its thread.
class ServiceDirectories : FamilyTools {
public:
    explicit ServiceDirectories(const FamilyTools& tools) : FamilyTools(tools) {}

    void ServeActions(ActionHandlers& actions);

    void SetServiceFilename(ServiceId service_id, HashId hash_id, const std::string& filename);
    std::string GetServiceFilename(ServiceId service_id, HashId hash_id);  // throws DataMissing when it has none

    // Replaces a directory of the same name.
    void SetServiceDirectory(ServiceId service_id, const std::vector<HashId>& hash_ids, const std::string& name,
                             const std::string& note);
    void DeleteServiceDirectory(ServiceId service_id, const std::string& name);

private:
    std::vector<std::string> GetFilenames(const ServiceKey& service_key, const std::set<Hash>& hashes);
    std::vector<ServiceDirectory> GetDirectories(const ServiceKey& service_key);
    std::vector<Hash> GetDirectoryFiles(const ServiceKey& service_key, const std::string& name);
};

}  // namespace tarvel::client

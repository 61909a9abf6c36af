#include "client/db/PendingContent.h"

#include "client/core/ServiceActions.h"
#include "client/core/Topics.h"
#include "client/db/Publications.h"

namespace tarvel::client {

void PendingContent::ServeActions(ActionHandlers& actions) {
    actions.Serve(delete_pending, &PendingContent::Delete, this);
}

std::vector<MappingsChanges::Mapping> PendingContent::GetMappings(const std::string& table) {
    std::vector<MappingsChanges::Mapping> mappings;
    for (auto [tag_id, hash_id] :
         db_.Query<TagId, HashId>("SELECT tag_id, hash_id FROM " + table + " ORDER BY tag_id;")) {
        if (mappings.empty() || mappings.back().tag_id != tag_id) mappings.push_back({tag_id, {}});
        mappings.back().hash_ids.push_back(hash_id);
    }
    return mappings;
}

void PendingContent::Delete(const ServiceKey& service_key) {
    ServiceId service_id = services_.GetServiceId(service_key);
    auto delete_from = [&](const char* table) {
        db_.Execute("DELETE FROM " + std::string(table) + " WHERE service_id = ?;", service_id);
    };
    switch (services_.GetServiceType(service_id)) {
        case TAG_REPOSITORY: {
            MappingsTableNames names = GenerateMappingsTableNames(service_id);
            MappingsChanges changes;
            changes.rescind_pend = GetMappings(names.pending);
            changes.rescind_petition = GetMappings(names.petitioned);
            mappings_.UpdateMappings(service_id, changes);
            delete_from("tag_sibling_petitions");
            delete_from("tag_parent_petitions");
            break;
        }
        case FILE_REPOSITORY:
        case IPFS:
            delete_from("file_transfers");
            delete_from("file_petitions");
            break;
        default:
            break;
    }
    after_job_.pub(notify_new_pending);
    after_job_.pub(notify_new_siblings_data);
    after_job_.pub(notify_new_parents);
    pub_service_updates_after_commit(after_job_, {{service_key, {{SERVICE_UPDATE_DELETE_PENDING, std::nullopt}}}});
}

}  // namespace tarvel::client

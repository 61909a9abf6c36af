#include "client/db/repositories/PendingContent.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/db/common/Publications.h"
#include "foundation/network/repository/ClientToServerUpdate.h"

namespace tarvel::client {

namespace {

constexpr int64_t MAX_ROWS = 100;  // of each kind in one update

// The rows of what is pending to be added, and the condition that such a row was deleted from the service before.
struct RowsToAdd {
    std::string from;
    std::string is_deleted;
};

RowsToAdd GetRowsToAdd(ServiceId service_id, ServiceType service_type, ServiceInfo kind) {
    if (kind == SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS || kind == SERVICE_INFO_NUM_PENDING_TAG_PARENTS) {
        const bool siblings = kind == SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS;
        const char* table = siblings ? "tag_sibling" : "tag_parent";
        std::string is_deleted = fmt::format(
            "EXISTS (SELECT 1 FROM {0}s AS deleted WHERE deleted.service_id = pending.service_id AND deleted.{1} = "
            "pending.{1} AND deleted.{2} = pending.{2} AND deleted.status = {3})",
            table, siblings ? "bad_tag_id" : "child_tag_id", siblings ? "good_tag_id" : "parent_tag_id",
            static_cast<int>(CONTENT_STATUS_DELETED));
        // Where it would replace another sibling, a moderator decides anew.
        if (siblings) {
            is_deleted += fmt::format(
                " AND NOT EXISTS (SELECT 1 FROM tag_siblings AS other WHERE other.service_id = pending.service_id AND "
                "other.bad_tag_id = pending.bad_tag_id AND other.status = {})",
                static_cast<int>(CONTENT_STATUS_CURRENT));
        }
        return {fmt::format("{}_petitions AS pending WHERE service_id = {} AND status = {}", table, service_id,
                            static_cast<int>(CONTENT_STATUS_PENDING)),
                is_deleted};
    }
    if (service_type != TAG_REPOSITORY) {
        return {fmt::format("file_transfers AS pending WHERE service_id = {}", service_id),
                "EXISTS (SELECT 1 FROM deleted_files AS deleted WHERE deleted.service_id = pending.service_id AND "
                "deleted.hash_id = pending.hash_id)"};
    }
    const MappingsTableNames names = GenerateMappingsTableNames(service_id);
    return {names.pending + " AS pending WHERE true",
            fmt::format("EXISTS (SELECT 1 FROM {} AS deleted WHERE deleted.tag_id = pending.tag_id AND deleted.hash_id "
                        "= pending.hash_id)",
                        names.deleted)};
}

}  // namespace

void PendingContent::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::delete_pending, &PendingContent::Delete, this);
    actions.ServeWriting(action::pending, &PendingContent::GetNext, this);  // replaces rows of lost tags
    actions.Serve(action::nums_pending_deleted, &PendingContent::CountDeleted, this);
    actions.ServeWriting(action::nums_pending, &PendingContent::Count, this);  // keeps the counts that it had to make
}

std::map<ServiceKey, std::map<ServiceInfo, int64_t>> PendingContent::Count() {
    std::map<ServiceKey, std::map<ServiceInfo, int64_t>> counts;
    for (ServiceId service_id : services_.GetServiceIds({TAG_REPOSITORY, FILE_REPOSITORY, IPFS})) {
        std::vector<ServiceInfo> types = {SERVICE_INFO_NUM_PENDING_FILES, SERVICE_INFO_NUM_PETITIONED_FILES};
        if (services_.GetServiceType(service_id) == TAG_REPOSITORY) {
            types = {SERVICE_INFO_NUM_PENDING_MAPPINGS,     SERVICE_INFO_NUM_PETITIONED_MAPPINGS,
                     SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS, SERVICE_INFO_NUM_PETITIONED_TAG_SIBLINGS,
                     SERVICE_INFO_NUM_PENDING_TAG_PARENTS,  SERVICE_INFO_NUM_PETITIONED_TAG_PARENTS};
        }
        counts[services_.GetServiceKey(service_id)] = counters_.Get(service_id, types);
    }
    return counts;
}

std::map<ServiceInfo, int64_t> PendingContent::CountDeleted(const ServiceKey& service_key,
                                                            const std::set<ServiceInfo>& kinds) {
    const ServiceId service_id = services_.GetServiceId(service_key);
    std::map<ServiceInfo, int64_t> counts;
    for (ServiceInfo kind : kinds) {
        const auto [from, is_deleted] = GetRowsToAdd(service_id, services_.GetServiceType(service_id), kind);
        counts[kind] = *db_.QueryOne<int64_t>(fmt::format("SELECT count(*) FROM {} AND {};", from, is_deleted));
    }
    return counts;
}

// ---- uploading

PendingUpload PendingContent::GetNext(const ServiceKey& service_key, const WithheldContent& withheld) {
    ServiceId service_id = services_.GetServiceId(service_key);
    ServiceType service_type = services_.GetServiceType(service_id);
    auto update = std::make_shared<Update>();
    if (service_type == TAG_REPOSITORY) {
        AddMappings(*update, service_id, withheld);
        AddPairs(*update, service_id, withheld);
    } else if (service_type == FILE_REPOSITORY || service_type == IPFS) {
        const std::string select =
            fmt::format("SELECT hash_id FROM file_transfers AS pending WHERE service_id = ? AND {};",
                        GetCondition(service_id, SERVICE_INFO_NUM_PENDING_FILES, withheld));
        if (auto hash_id = withheld.kinds.contains(SERVICE_INFO_NUM_PENDING_FILES)
                               ? std::nullopt
                               : db_.QueryOne<HashId>(select, service_id)) {
            return media_results_.Get({*hash_id}).at(0);
        }
        if (service_type == FILE_REPOSITORY) {
            if (!withheld.kinds.contains(SERVICE_INFO_NUM_PETITIONED_FILES)) AddFilePetitions(*update, service_id);
        } else if (auto file = db_.QueryOne<HashId, std::string>(
                       "SELECT hash_id, filename FROM file_petitions CROSS JOIN service_filenames USING (service_id, "
                       "hash_id) WHERE service_id = ?;",
                       service_id)) {
            auto& [hash_id, multihash] = *file;
            return UnpinRequest{definitions_.GetHash(hash_id), multihash};
        }
    }
    if (!update->HasContent()) return {};
    return update;
}

std::string PendingContent::GetCondition(ServiceId service_id, ServiceInfo kind, const WithheldContent& withheld) {
    if (!withheld.deleted_kinds.contains(kind)) return "true";
    return fmt::format("NOT ({})", GetRowsToAdd(service_id, services_.GetServiceType(service_id), kind).is_deleted);
}

void PendingContent::AddMappings(Update& update, ServiceId service_id, const WithheldContent& withheld) {
    MappingsTableNames names = GenerateMappingsTableNames(service_id);
    auto max_rows = [&](ServiceInfo kind) { return withheld.kinds.contains(kind) ? 0 : MAX_ROWS; };
    std::map<TagId, std::vector<HashId>> added;
    for (auto [tag_id, hash_id] : db_.Query<TagId, HashId>(
             fmt::format("SELECT tag_id, hash_id FROM {} AS pending WHERE {} ORDER BY tag_id LIMIT ?;", names.pending,
                         GetCondition(service_id, SERVICE_INFO_NUM_PENDING_MAPPINGS, withheld)),
             max_rows(SERVICE_INFO_NUM_PENDING_MAPPINGS))) {
        added[tag_id].push_back(hash_id);
    }
    std::map<std::pair<int64_t, TagId>, std::vector<HashId>> deleted;  // by reason and tag
    for (auto [reason_id, tag_id, hash_id] : db_.Query<int64_t, TagId, HashId>(
             fmt::format("SELECT reason_id, tag_id, hash_id FROM {} ORDER BY reason_id LIMIT ?;", names.petitioned),
             max_rows(SERVICE_INFO_NUM_PETITIONED_MAPPINGS))) {
        deleted[{reason_id, tag_id}].push_back(hash_id);
    }
    auto make_content = [&](TagId tag_id, const std::vector<HashId>& hash_ids) {
        return std::make_shared<repository::Content>(
            CONTENT_TYPE_MAPPINGS,
            repository::Content::Mappings{definitions_.GetTag(tag_id).str(), definitions_.GetHashes(hash_ids)});
    };
    for (const auto& [tag_id, hash_ids] : added) {
        update.AddContent(CONTENT_UPDATE_PEND, make_content(tag_id, hash_ids));
    }
    for (const auto& [reason_and_tag, hash_ids] : deleted) {
        update.AddContent(CONTENT_UPDATE_PETITION, make_content(reason_and_tag.second, hash_ids),
                          definitions_.GetText(reason_and_tag.first));
    }
}

void PendingContent::AddPairs(Update& update, ServiceId service_id, const WithheldContent& withheld) {
    auto add = [&](ServiceInfo kind, ContentType type, const std::string& columns_and_table, ContentStatus status,
                   int64_t max_rows) {
        if (withheld.kinds.contains(kind)) return;
        for (const auto& [first, second, reason_id] : db_.QueryList<TagId, TagId, int64_t>(
                 fmt::format("SELECT {} AS pending WHERE service_id = ? AND status = ? AND {} ORDER BY reason_id "
                             "LIMIT ?;",
                             columns_and_table, GetCondition(service_id, kind, withheld)),
                 service_id, status, max_rows)) {
            update.AddContent(status == CONTENT_STATUS_PENDING ? CONTENT_UPDATE_PEND : CONTENT_UPDATE_PETITION,
                              std::make_shared<repository::Content>(
                                  type, repository::Content::TagPair{definitions_.GetTag(first).str(),
                                                                     definitions_.GetTag(second).str()}),
                              definitions_.GetText(reason_id));
        }
    };
    const std::string parents = "child_tag_id, parent_tag_id, reason_id FROM tag_parent_petitions";
    const std::string siblings = "bad_tag_id, good_tag_id, reason_id FROM tag_sibling_petitions";
    // A new parent is much work for the server, which adds it to all files of the child.
    add(SERVICE_INFO_NUM_PENDING_TAG_PARENTS, CONTENT_TYPE_TAG_PARENTS, parents, CONTENT_STATUS_PENDING, 1);
    add(SERVICE_INFO_NUM_PETITIONED_TAG_PARENTS, CONTENT_TYPE_TAG_PARENTS, parents, CONTENT_STATUS_PETITIONED,
        MAX_ROWS);
    add(SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS, CONTENT_TYPE_TAG_SIBLINGS, siblings, CONTENT_STATUS_PENDING, MAX_ROWS);
    add(SERVICE_INFO_NUM_PETITIONED_TAG_SIBLINGS, CONTENT_TYPE_TAG_SIBLINGS, siblings, CONTENT_STATUS_PETITIONED,
        MAX_ROWS);
}

void PendingContent::AddFilePetitions(Update& update, ServiceId service_id) {
    std::map<int64_t, std::vector<HashId>> files;  // by reason
    for (auto [reason_id, hash_id] : db_.Query<int64_t, HashId>(
             "SELECT reason_id, hash_id FROM file_petitions WHERE service_id = ? ORDER BY reason_id LIMIT ?;",
             service_id, MAX_ROWS)) {
        files[reason_id].push_back(hash_id);
    }
    for (const auto& [reason_id, hash_ids] : files) {
        update.AddContent(CONTENT_UPDATE_PETITION,
                          std::make_shared<repository::Content>(CONTENT_TYPE_FILES, definitions_.GetHashes(hash_ids)),
                          definitions_.GetText(reason_id));
    }
}

// ---- dropping

std::vector<MappingsChanges::Mapping> PendingContent::GetMappings(const std::string& table) {
    std::vector<MappingsChanges::Mapping> mappings;
    for (auto [tag_id, hash_id] :
         db_.Query<TagId, HashId>(fmt::format("SELECT tag_id, hash_id FROM {} ORDER BY tag_id;", table))) {
        if (mappings.empty() || mappings.back().tag_id != tag_id) mappings.push_back({tag_id, {}});
        mappings.back().hash_ids.push_back(hash_id);
    }
    return mappings;
}

void PendingContent::Delete(const ServiceKey& service_key) {
    ServiceId service_id = services_.GetServiceId(service_key);
    auto delete_from = [&](const char* table) {
        db_.Execute(fmt::format("DELETE FROM {} WHERE service_id = ?;", table), service_id);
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
    after_job_.pub(topic::notify_new_pending);
    after_job_.pub(topic::notify_new_siblings_data);
    after_job_.pub(topic::notify_new_parents);
    pub_service_updates_after_commit(after_job_, {{service_key, {{SERVICE_UPDATE_DELETE_PENDING, std::nullopt}}}});
}

}  // namespace tarvel::client

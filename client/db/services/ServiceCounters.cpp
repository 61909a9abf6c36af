#include "client/db/services/ServiceCounters.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/db/common/ScratchFiles.h"
#include "client/db/common/YamlDumps.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

namespace {

std::vector<ServiceInfo> GetTypes(ServiceType service_type) {
    switch (service_type) {
        case COMBINED_LOCAL_FILE:
        case FILE_REPOSITORY:
            return {SERVICE_INFO_NUM_FILES, SERVICE_INFO_NUM_VIEWABLE_FILES, SERVICE_INFO_TOTAL_SIZE,
                    SERVICE_INFO_NUM_DELETED_FILES};
        case LOCAL_FILE_DOMAIN:
        case LOCAL_FILE_TRASH_DOMAIN:
        case IPFS:
            return {SERVICE_INFO_NUM_FILES, SERVICE_INFO_NUM_VIEWABLE_FILES, SERVICE_INFO_TOTAL_SIZE};
        case LOCAL_TAG:
            return {SERVICE_INFO_NUM_FILES, SERVICE_INFO_NUM_TAGS, SERVICE_INFO_NUM_MAPPINGS};
        case TAG_REPOSITORY:
            return {SERVICE_INFO_NUM_FILES, SERVICE_INFO_NUM_TAGS, SERVICE_INFO_NUM_MAPPINGS,
                    SERVICE_INFO_NUM_DELETED_MAPPINGS};
        case LOCAL_RATING_LIKE:
        case LOCAL_RATING_NUMERICAL:
            return {SERVICE_INFO_NUM_FILES};
        case LOCAL_BOORU:
            return {SERVICE_INFO_NUM_SHARES};
        default:
            return {};
    }
}

// What waits for upload changes often and is quickly counted. The pending mappings of a tag service share the number of
// the pending files of a file service, and only they are kept.
bool IsKept(ServiceType service_type, ServiceInfo type) {
    switch (type) {
        case SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS:
        case SERVICE_INFO_NUM_PETITIONED_TAG_SIBLINGS:
        case SERVICE_INFO_NUM_PENDING_TAG_PARENTS:
        case SERVICE_INFO_NUM_PETITIONED_TAG_PARENTS:
            return false;
        case SERVICE_INFO_NUM_PENDING_FILES:
        case SERVICE_INFO_NUM_PETITIONED_FILES:
            return !Contains(FILE_SERVICES, service_type);
        default:
            return true;
    }
}

const std::string& GetSearchableMimes() {
    static const std::string list = [] {
        std::string text;
        for (Mime mime : SEARCHABLE_MIMES) text += (text.empty() ? "(" : ", ") + std::to_string(mime);
        return text + ")";
    }();
    return list;
}

}  // namespace

void ServiceCounters::ServeActions(ActionHandlers& actions) {
    actions.ServeWriting(action::service_info, &ServiceCounters::GetAll, this);
    actions.Serve(action::delete_service_info, &ServiceCounters::ForgetAll, this);
}

ServiceCounters::Counts ServiceCounters::GetAll(const ServiceKey& service_key) {
    ServiceId service_id = services_.GetServiceId(service_key);
    return Get(service_id, GetTypes(services_.GetServiceType(service_id)));
}

ServiceCounters::Counts ServiceCounters::Get(ServiceId service_id, const std::vector<ServiceInfo>& types) {
    Counts kept;
    for (auto [type, count] : db_.Query<ServiceInfo, int64_t>(
             "SELECT info_type, info FROM service_info WHERE service_id = ?;", service_id)) {
        kept[type] = count;
    }
    ServiceType service_type = services_.GetServiceType(service_id);
    Counts result;
    for (ServiceInfo type : types) {
        auto found = kept.find(type);
        if (found != kept.end()) {
            result[type] = found->second;
            continue;
        }
        result[type] = Count(service_id, service_type, type);
        if (IsKept(service_type, type)) {
            db_.Execute("INSERT INTO service_info (service_id, info_type, info) VALUES (?, ?, ?);", service_id, type,
                        result[type]);
        }
    }
    return result;
}

int64_t ServiceCounters::Count(ServiceId service_id, ServiceType service_type, ServiceInfo type) {
    if (Contains(TAG_SERVICES, service_type)) return CountTagService(service_id, type);
    if (Contains(FILE_SERVICES, service_type)) return CountFileService(service_id, type);
    if (Contains(RATINGS_SERVICES, service_type) && type == SERVICE_INFO_NUM_FILES) {
        return *db_.QueryOne<int64_t>("SELECT count(*) FROM local_ratings WHERE service_id = ?;", service_id);
    }
    if (service_type == LOCAL_BOORU && type == SERVICE_INFO_NUM_SHARES) {
        return *db_.QueryOne<int64_t>("SELECT count(*) FROM yaml_dumps WHERE dump_type = ?;", YAML_DUMP_ID_LOCAL_BOORU);
    }
    return 0;
}

int64_t ServiceCounters::CountTagService(ServiceId service_id, ServiceInfo type) {
    MappingsTableNames mappings = GenerateMappingsTableNames(service_id);
    std::string counts = GenerateCombinedFilesMappingsCacheTableName(service_id);
    auto count = [this](const std::string& what, const std::string& table) {
        return db_.QueryOne<std::optional<int64_t>>(fmt::format("SELECT {} FROM {};", what, table)).value().value_or(0);
    };
    auto count_pairs = [&](const std::string& table, ContentStatus status) {
        return *db_.QueryOne<int64_t>(
            fmt::format("SELECT count(*) FROM {} WHERE service_id = ? AND status = ?;", table), service_id, status);
    };
    switch (type) {
        case SERVICE_INFO_NUM_FILES:
            return count("count(*)", fmt::format("(SELECT DISTINCT hash_id FROM {})", mappings.current));
        // The counts of each tag already tell these, without a look at every mapping.
        case SERVICE_INFO_NUM_TAGS:
            return count("count(*)", counts + " WHERE current_count > 0");
        case SERVICE_INFO_NUM_MAPPINGS:
            return count("sum(current_count)", counts);
        case SERVICE_INFO_NUM_PENDING_MAPPINGS:
            return count("sum(pending_count)", counts);
        case SERVICE_INFO_NUM_DELETED_MAPPINGS:
            return count("count(*)", mappings.deleted);
        case SERVICE_INFO_NUM_PETITIONED_MAPPINGS:
            return count("count(*)", mappings.petitioned);
        case SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS:
            return count_pairs("tag_sibling_petitions", CONTENT_STATUS_PENDING);
        case SERVICE_INFO_NUM_PETITIONED_TAG_SIBLINGS:
            return count_pairs("tag_sibling_petitions", CONTENT_STATUS_PETITIONED);
        case SERVICE_INFO_NUM_PENDING_TAG_PARENTS:
            return count_pairs("tag_parent_petitions", CONTENT_STATUS_PENDING);
        case SERVICE_INFO_NUM_PETITIONED_TAG_PARENTS:
            return count_pairs("tag_parent_petitions", CONTENT_STATUS_PETITIONED);
        default:
            return 0;
    }
}

int64_t ServiceCounters::CountFileService(ServiceId service_id, ServiceInfo type) {
    auto count = [&](const std::string& what, const std::string& table, const std::string& condition = "") {
        return db_
            .QueryOne<std::optional<int64_t>>(
                fmt::format("SELECT {} FROM {} WHERE service_id = ?{};", what, table, condition), service_id)
            .value()
            .value_or(0);
    };
    const std::string files_with_info = "current_files CROSS JOIN files_info USING (hash_id)";
    switch (type) {
        case SERVICE_INFO_NUM_FILES:
            return count("count(*)", "current_files");
        case SERVICE_INFO_NUM_VIEWABLE_FILES:
            return count("count(*)", files_with_info, " AND mime IN " + GetSearchableMimes());
        case SERVICE_INFO_TOTAL_SIZE:
            return count("sum(size)", files_with_info);
        case SERVICE_INFO_NUM_DELETED_FILES:
            return count("count(*)", "deleted_files");
        case SERVICE_INFO_NUM_PENDING_FILES:
            return count("count(*)", "file_transfers");
        case SERVICE_INFO_NUM_PETITIONED_FILES:
            return count("count(*)", "file_petitions");
        case SERVICE_INFO_NUM_INBOX:
            return count("count(*)", "file_inbox CROSS JOIN current_files USING (hash_id)");
        default:
            return 0;
    }
}

// ---- changes

// Never inserts: a row made from a change would be taken for the whole count.
void ServiceCounters::Add(ServiceId service_id, ServiceInfo type, int64_t change) {
    if (change == 0) return;
    db_.Execute("UPDATE service_info SET info = info + ? WHERE service_id = ? AND info_type = ?;", change, service_id,
                type);
}

void ServiceCounters::Forget(ServiceId service_id, ServiceInfo type) {
    db_.Execute("DELETE FROM service_info WHERE service_id = ? AND info_type = ?;", service_id, type);
}

void ServiceCounters::AddFiles(ServiceId file_service_id, const std::vector<HashId>& hash_ids, int sign) {
    FillScratchFiles(db_, hash_ids);
    auto [num_files, num_inbox] = db_.QueryOne<int64_t, int64_t>(
                                         "SELECT count(*), count(file_inbox.hash_id) FROM mem.scratch_files LEFT JOIN "
                                         "file_inbox USING (hash_id);")
                                      .value();
    auto [size, num_viewable] =
        db_.QueryOne<int64_t, int64_t>(fmt::format("SELECT ifnull(sum(size), 0), ifnull(sum(mime IN {}), 0) FROM "
                                                   "mem.scratch_files CROSS JOIN files_info USING (hash_id);",
                                                   GetSearchableMimes()))
            .value();
    Add(file_service_id, SERVICE_INFO_NUM_FILES, sign * num_files);
    Add(file_service_id, SERVICE_INFO_NUM_INBOX, sign * num_inbox);
    Add(file_service_id, SERVICE_INFO_TOTAL_SIZE, sign * size);
    Add(file_service_id, SERVICE_INFO_NUM_VIEWABLE_FILES, sign * num_viewable);
}

void ServiceCounters::ForgetService(ServiceId service_id) {
    db_.Execute("DELETE FROM service_info WHERE service_id = ?;", service_id);
}

void ServiceCounters::ForgetAll() {
    db_.Execute("DELETE FROM service_info;");
    after_job_.pub(topic::notify_new_pending);
}

}  // namespace tarvel::client

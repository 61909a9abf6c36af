#include "client/db/services/ServiceTables.h"

#include <algorithm>
#include <random>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/services/ServiceRemote.h"
#include "client/db/common/Publications.h"
#include "client/db/common/SideFiles.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

// Leaves the service dirty if it is: the job may still fail, and the object stay in use.
std::string DumpSettings(const Service& service) {
    return std::get<ServiceDictionaryPtr>(service.ToTuple())->DumpToString();
}

}  // namespace

void ServiceTables::CreateDefaults() {
    const std::tuple<ServiceKey, ServiceType, const char*> defaults[] = {
        {COMBINED_LOCAL_FILE_SERVICE_KEY, COMBINED_LOCAL_FILE, "all local files"},
        {LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_DOMAIN, "my files"},
        {TRASH_SERVICE_KEY, LOCAL_FILE_TRASH_DOMAIN, "trash"},
        {LOCAL_UPDATE_SERVICE_KEY, LOCAL_FILE_DOMAIN, "repository updates"},
        {DEFAULT_LOCAL_TAG_SERVICE_KEY, LOCAL_TAG, "my tags"},
        {COMBINED_FILE_SERVICE_KEY, COMBINED_FILE, "all known files"},
        {COMBINED_TAG_SERVICE_KEY, COMBINED_TAG, "all known tags"},
        {LOCAL_BOORU_SERVICE_KEY, LOCAL_BOORU, "local booru"},
        {LOCAL_NOTES_SERVICE_KEY, LOCAL_NOTES, "local notes"},
        {CLIENT_API_SERVICE_KEY, CLIENT_API_SERVICE, "client api"},
    };
    for (const auto& [service_key, service_type, name] : defaults) {
        Add(*GenerateService(service_key, service_type, name));
    }
}

void ServiceTables::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::services, &ServiceTables::GetServices, this);
    actions.Serve(action::update_services, &ServiceTables::ReplaceAll, this);
    actions.Serve(action::update_server_services, &ServiceTables::FollowServer, this);
    actions.Serve(action::dirty_services, &ServiceTables::Save, this);
}

void ServiceTables::ForgetCached() {
    rows_.clear();
    ids_.clear();
}

// ---- looking up

const std::map<ServiceId, ServiceTables::Row>& ServiceTables::GetRows() {
    if (rows_.empty()) {
        // All at once: a search that needs them may be cancelled on the way.
        for (const auto& [service_id, service_key, service_type] : db_.QueryList<ServiceId, ServiceKey, ServiceType>(
                 "SELECT service_id, service_key, service_type FROM services;")) {
            ids_.emplace(service_key, service_id);
            rows_.emplace(service_id, Row{service_key, service_type});
        }
    }
    return rows_;
}

ServiceTables::Row& ServiceTables::GetRow(ServiceId service_id) {
    if (!GetRows().contains(service_id)) throw DataMissing("That service does not exist!");
    return rows_.at(service_id);
}

std::optional<ServiceId> ServiceTables::FindServiceId(const ServiceKey& service_key) {
    GetRows();
    auto found = ids_.find(service_key);
    if (found == ids_.end()) return std::nullopt;
    return found->second;
}

ServiceId ServiceTables::GetServiceId(const ServiceKey& service_key) {
    auto service_id = FindServiceId(service_key);
    if (!service_id) throw DataMissing("Service id error in database");
    return *service_id;
}

ServiceType ServiceTables::GetServiceType(ServiceId service_id) {
    return GetRow(service_id).type;
}

const ServiceKey& ServiceTables::GetServiceKey(ServiceId service_id) {
    return GetRow(service_id).key;
}

std::vector<ServiceId> ServiceTables::GetServiceIds(const std::vector<ServiceType>& service_types) {
    std::vector<ServiceId> service_ids;
    for (const auto& [service_id, row] : GetRows()) {
        if (service_types.empty() || Contains(service_types, row.type)) service_ids.push_back(service_id);
    }
    return service_ids;
}

bool ServiceTables::HasCaches(ServiceId file_service_id) {
    return Contains(AUTOCOMPLETE_CACHE_SPECIFIC_FILE_SERVICES, GetServiceType(file_service_id));
}

ServicePtr ServiceTables::GetService(ServiceId service_id) {
    auto found = objects_.find(service_id);
    if (found == objects_.end()) found = objects_.emplace(service_id, LoadService(service_id)).first;
    return found->second;
}

ServicePtr ServiceTables::LoadService(ServiceId service_id) {
    const Row& row = GetRow(service_id);
    auto [name, dictionary] =
        db_.QueryOne<std::string, std::string>(
               "SELECT name, ifnull(dictionary_string, '') FROM services WHERE service_id = ?;", service_id)
            .value();
    try {
        return GenerateService(row.key, row.type, name, *CreateFromString<SerialisableDictionary>(dictionary));
    } catch (const TarvelException&) {
        // Of any kind: an account, for one, has its own. Not logged: the error may quote an access key.
    }
    std::filesystem::path path =
        WriteSideFile(connection_.GetFolder(), "service " + std::to_string(service_id), Bytes(dictionary));
    ShowText(
        fmt::format("The settings of the service \"{}\" were damaged! It has the default ones now, and all its "
                    "content. What was left of them was written to {}.",
                    name, path.string()));
    ServicePtr service = GenerateService(row.key, row.type, name);
    service->SetDirty();
    return service;
}

std::vector<ServicePtr> ServiceTables::GetServices(const std::vector<ServiceType>& service_types) {
    std::vector<ServicePtr> result;
    for (ServiceId service_id : GetServiceIds(service_types)) result.push_back(GetService(service_id));
    return result;
}

// ---- adding and deleting

std::vector<TableDefinition> ServiceTables::GetTables(ServiceId service_id) {
    ServiceType service_type = GetServiceType(service_id);
    std::vector<TableDefinition> tables;
    auto add = [&](std::vector<TableDefinition> more) {
        tables.insert(tables.end(), std::make_move_iterator(more.begin()), std::make_move_iterator(more.end()));
    };
    if (Contains(REPOSITORIES, service_type)) add(GetRepositoryTables(service_id));
    if (Contains(TAG_SERVICES, service_type)) {
        add(GetMappingsTables(service_id));
        add({GetCombinedFilesMappingsCacheTable(service_id)});
        for (ServiceId file_service_id : GetCachedFileServiceIds()) {
            add(GetSpecificMappingsCacheTables(file_service_id, service_id));
        }
    }
    if (Contains(AUTOCOMPLETE_CACHE_SPECIFIC_FILE_SERVICES, service_type)) {
        for (ServiceId tag_service_id : GetTagServiceIds()) {
            add(GetSpecificMappingsCacheTables(service_id, tag_service_id));
        }
    }
    return tables;
}

ServiceId ServiceTables::Add(const Service& service) {
    static std::mt19937 random{std::random_device()()};
    std::string name = service.GetName();
    while (db_.QueryOne<int>("SELECT 1 FROM services WHERE name = ?;", name)) name += '0' + char(random() % 10);

    ServiceId service_id =
        *db_.Insert("INSERT INTO services (service_key, service_type, name, dictionary_string) VALUES (?, ?, ?, ?);",
                    service.GetServiceKey(), service.GetServiceType(), name, DumpSettings(service));
    objects_.erase(service_id);  // a failed job may have had the same id
    if (!rows_.empty()) {
        rows_.emplace(service_id, Row{service.GetServiceKey(), service.GetServiceType()});
        ids_.emplace(service.GetServiceKey(), service_id);
    }
    CreateTables(db_, GetTables(service_id));
    if (Contains(TAG_SERVICES, service.GetServiceType())) FillFilesCaches(service_id);
    return service_id;
}

// A new tag service has no mappings yet, but the files are there. A new file service has no files.
void ServiceTables::FillFilesCaches(ServiceId tag_service_id) {
    for (ServiceId file_service_id : GetCachedFileServiceIds()) {
        db_.Execute(fmt::format("INSERT INTO {} (hash_id) SELECT hash_id FROM current_files WHERE service_id = ?;",
                                GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).files),
                    file_service_id);
    }
}

void ServiceTables::Delete(ServiceId service_id) {
    ServiceKey service_key = GetServiceKey(service_id);
    DropTables(db_, GetTables(service_id));
    db_.Execute("DELETE FROM remote_thumbnails WHERE service_id = ?;", service_id);
    db_.Execute("DELETE FROM services WHERE service_id = ?;", service_id);
    ids_.erase(service_key);
    rows_.erase(service_id);
    after_job_.Do([this, service_id] { objects_.erase(service_id); });
    pub_service_updates_after_commit(after_job_, {{service_key, {{SERVICE_UPDATE_RESET, std::nullopt}}}});
}

// ---- saving

void ServiceTables::Update(const Service& service) {
    ServiceId service_id = GetServiceId(service.GetServiceKey());
    db_.Execute("UPDATE services SET name = ?, dictionary_string = ? WHERE service_id = ?;", service.GetName(),
                DumpSettings(service), service_id);
    after_job_.Do([this, service_id] { objects_.erase(service_id); });
}

void ServiceTables::Save(const std::vector<ServicePtr>& services) {
    for (const ServicePtr& service : services) {
        db_.Execute("UPDATE services SET dictionary_string = ? WHERE service_key = ?;",
                    service->GetSerialisableDictionary()->DumpToString(), service->GetServiceKey());
    }
}

void ServiceTables::ReplaceAll(const std::vector<ServicePtr>& services) {
    WithForeignKeys([&] {
        for (ServiceId service_id : GetServiceIds({})) {
            auto is_this = [&](const ServicePtr& kept) { return kept->GetServiceKey() == GetServiceKey(service_id); };
            if (std::ranges::none_of(services, is_this)) Delete(service_id);
        }
        for (const ServicePtr& service : services) {
            if (FindServiceId(service->GetServiceKey())) {
                Update(*service);
            } else {
                Add(*service);
            }
        }
    });
    PublishNewServices();
}

void ServiceTables::FollowServer(const ServiceKey& admin_service_key, const ServerServicesChange& change) {
    auto get_remote = [this](const ServiceKey& service_key) {
        auto service = std::dynamic_pointer_cast<ServiceRemote>(GetService(GetServiceId(service_key)));
        if (!service) throw WrongServiceTypeException("A service of a server is none on this client!");
        return service;
    };
    const std::string host = get_remote(admin_service_key)->GetCredentials().GetHost();

    WithForeignKeys([&] {
        for (const auto& service : change.services) {
            // The client has a key of its own for the administration service.
            const ServiceKey& service_key =
                service->GetServiceType() == SERVER_ADMIN ? admin_service_key : service->GetServiceKey();
            const int port = service->GetPort();
            if (FindServiceId(service_key)) {
                auto own_service = get_remote(service_key);
                repository::Credentials credentials = own_service->GetCredentials();
                credentials.SetAddress(credentials.GetHost(), port);
                own_service->SetCredentials(credentials);
                Update(*own_service);
            } else if (auto access_key = change.access_keys.find(service_key); access_key != change.access_keys.end()) {
                SerialisableDictionary settings;
                settings.Set("credentials", std::make_shared<repository::Credentials>(host, port, access_key->second));
                Add(*GenerateService(service_key, service->GetServiceType(), service->GetName(), settings));
            }
        }
        for (const ServiceKey& service_key : change.deleted) {
            if (auto service_id = FindServiceId(service_key)) Delete(*service_id);
        }
    });
    PublishNewServices();
}

void ServiceTables::PublishNewServices() {
    after_job_.pub(topic::notify_unknown_accounts);
    after_job_.pub(topic::notify_new_services_data);
    after_job_.pub(topic::notify_new_services_gui);
    after_job_.pub(topic::notify_new_pending);
}

}  // namespace tarvel::client

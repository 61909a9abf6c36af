#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/Ids.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/services/Service.h"
#include "client/db/common/Schema.h"
#include "foundation/runtime/database/ActionHandlers.h"
#include "foundation/runtime/database/AfterJob.h"
#include "foundation/runtime/database/DatabaseConnection.h"

namespace tarvel::client {

// The services, and the tables that each has of its own. Owned by the database and used on its thread.
class ServiceTables {
public:
    ServiceTables(DatabaseConnection& connection, AfterJob& after_job)
        : connection_(connection), db_(connection.sqlite()), after_job_(after_job) {}

    void CreateDefaults();  // the built-in services
    void ServeActions(ActionHandlers& actions);
    void ForgetCached();  // after a rollback

    // ---- services; both lookups are quick

    ServiceId GetServiceId(const ServiceKey& service_key);  // throws DataMissing when there is none
    std::optional<ServiceId> FindServiceId(const ServiceKey& service_key);
    bool HasService(ServiceId service_id) { return GetRows().contains(service_id); }
    ServiceType GetServiceType(ServiceId service_id);
    const ServiceKey& GetServiceKey(ServiceId service_id);

    // Returns the ids in the order of creation. An empty list selects all types.
    std::vector<ServiceId> GetServiceIds(const std::vector<ServiceType>& service_types);
    template <class Types>
    std::vector<ServiceId> GetServiceIds(const Types& service_types) {
        return GetServiceIds(std::vector<ServiceType>(service_types.begin(), service_types.end()));
    }
    // Returns the file services that have mappings caches.
    std::vector<ServiceId> GetCachedFileServiceIds() {
        return GetServiceIds(AUTOCOMPLETE_CACHE_SPECIFIC_FILE_SERVICES);
    }
    bool HasCaches(ServiceId file_service_id);
    std::vector<ServiceId> GetTagServiceIds() { return GetServiceIds(TAG_SERVICES); }

    // Returns the service's own tables, and those that it shares with one other service.
    std::vector<TableDefinition> GetTables(ServiceId service_id);

    // The object that the services manager has, too. Settings that cannot be read go to a file beside the database,
    // the user is told, and the service has the default ones.
    ServicePtr GetService(ServiceId service_id);
    std::vector<ServicePtr> GetServices(const std::vector<ServiceType>& service_types);

    // Adds the service and its tables. A name that is taken gets random digits appended.
    ServiceId Add(const Service& service);
    void Update(const Service& service);  // its name and settings
    void Save(const std::vector<ServicePtr>& services);

    // The rows of a deleted service in other tables go with it only while foreign keys are on, which SQLite can switch
    // between transactions only. So work that deletes services runs as a whole inside this; what was done before is
    // committed. No temporary table may be alive.
    template <class Work>
    void WithForeignKeys(const Work& work);
    void Delete(ServiceId service_id);

private:
    struct Row {
        ServiceKey key;
        ServiceType type;
    };

    const std::map<ServiceId, Row>& GetRows();
    Row& GetRow(ServiceId service_id);
    ServicePtr LoadService(ServiceId service_id);
    void FillFilesCaches(ServiceId tag_service_id);
    void ReplaceAll(const std::vector<ServicePtr>& services);
    void FollowServer(const ServiceKey& admin_service_key, const ServerServicesChange& change);
    void PublishNewServices();

    DatabaseConnection& connection_;
    Sqlite& db_;
    AfterJob& after_job_;

    std::map<ServiceId, Row> rows_;  // empty: not read yet
    std::map<ServiceKey, ServiceId> ids_;
    // This caches the loaded services. They may hold unsaved changes, so a failed job keeps them; one is dropped only
    // after the job that replaces it succeeds.
    std::map<ServiceId, ServicePtr> objects_;
};

// ---- implementation

template <class Work>
void ServiceTables::WithForeignKeys(const Work& work) {
    connection_.Commit();
    db_.Execute("PRAGMA foreign_keys = ON;");
    connection_.BeginImmediate();
    try {
        work();
    } catch (...) {
        connection_.Rollback();
        connection_.Open();
        throw;
    }
    connection_.Open();  // commits, and leaves foreign keys off again
}

}  // namespace tarvel::client

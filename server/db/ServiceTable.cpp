#include "server/db/ServiceTable.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"

namespace tarvel::server {

namespace {

constexpr const char* COLUMNS = "service_key, service_type, name, port, dictionary_string";

}  // namespace

bool IsRepository(const ServerService& service) {
    return service.GetServiceType() == TAG_REPOSITORY || service.GetServiceType() == FILE_REPOSITORY;
}

void ServiceTable::CreateTable() {
    db_.Execute(
        "CREATE TABLE services (service_id INTEGER PRIMARY KEY, service_key BLOB_BYTES, service_type INTEGER, name "
        "TEXT, port INTEGER, dictionary_string TEXT);");
}

std::optional<int64_t> ServiceTable::FindServiceId(const ServiceKey& service_key) {
    return db_.QueryOne<int64_t>("SELECT service_id FROM services WHERE service_key = ?;", service_key);
}

int64_t ServiceTable::GetServiceId(const ServiceKey& service_key) {
    auto service_id = FindServiceId(service_key);
    if (!service_id) throw DataMissing("Service id error in database");
    return *service_id;
}

std::vector<ServerServicePtr> ServiceTable::GetServices(const std::vector<ServiceType>& service_types) {
    std::vector<ServerServicePtr> services;
    for (auto& [service_id, service] : GetServicesWithIds()) {
        if (service_types.empty() || std::ranges::count(service_types, service->GetServiceType())) {
            services.push_back(std::move(service));
        }
    }
    return services;
}

std::vector<std::pair<int64_t, ServerServicePtr>> ServiceTable::GetServicesWithIds() {
    std::vector<std::pair<int64_t, ServerServicePtr>> services;
    for (int64_t service_id : db_.QueryList<int64_t>("SELECT service_id FROM services ORDER BY service_id;")) {
        services.emplace_back(service_id, GetService(service_id));
    }
    return services;
}

ServerServicePtr ServiceTable::GetService(int64_t service_id) {
    auto row = db_.QueryOne<ServiceKey, ServiceType, std::string, int, std::string>(
        fmt::format("SELECT {} FROM services WHERE service_id = ?;", COLUMNS), service_id);
    if (!row) throw DataMissing("Service id error in database");
    auto& [service_key, service_type, name, port, dictionary] = *row;
    return ServerService::GenerateService(service_key, service_type, name, port,
                                          CreateFromString<SerialisableDictionary>(dictionary));
}

int64_t ServiceTable::Add(const ServerService& service) {
    auto [service_key, service_type, name, port, dictionary] = service.ToTuple();
    return *db_.Insert(fmt::format("INSERT INTO services ({}) VALUES (?, ?, ?, ?, ?);", COLUMNS), service_key,
                       service_type, name, port, dictionary->DumpToString());
}

void ServiceTable::Save(int64_t service_id, ServerService& service) {
    service.SetClean();
    auto [service_key, service_type, name, port, dictionary] = service.ToTuple();
    if (IsRepository(service) &&
        dictionary->Get<repository::Metadata>("metadata")->GetNextUpdateBegin() - 1 < GetLastUpdateEnd(service_id)) {
        dictionary->Set("metadata", GetDictionary(service_id)->Get<repository::Metadata>("metadata"));
    }
    db_.Execute("UPDATE services SET name = ?, port = ?, dictionary_string = ? WHERE service_id = ?;", name, port,
                dictionary->DumpToString(), service_id);
}

void ServiceTable::Delete(int64_t service_id) {
    db_.Execute("DELETE FROM services WHERE service_id = ?;", service_id);
    last_update_ends_.erase(service_id);
}

std::shared_ptr<SerialisableDictionary> ServiceTable::GetDictionary(int64_t service_id) {
    auto dictionary =
        db_.QueryOne<std::string>("SELECT dictionary_string FROM services WHERE service_id = ?;", service_id);
    if (!dictionary) throw DataMissing("Service id error in database");
    return CreateFromString<SerialisableDictionary>(*dictionary);
}

void ServiceTable::AppendUpdate(int64_t service_id, std::vector<Hash> update_hashes, int64_t begin, int64_t end) {
    auto dictionary = GetDictionary(service_id);
    ServerServiceRepository::AppendUpdate(*dictionary->Get<repository::Metadata>("metadata"), std::move(update_hashes),
                                          begin, end);
    db_.Execute("UPDATE services SET dictionary_string = ? WHERE service_id = ?;", dictionary->DumpToString(),
                service_id);
    last_update_ends_[service_id] = end;
}

int64_t ServiceTable::GetLastUpdateEnd(int64_t service_id) {
    auto found = last_update_ends_.find(service_id);
    if (found == last_update_ends_.end()) {
        auto metadata = GetDictionary(service_id)->Get<repository::Metadata>("metadata");
        found = last_update_ends_.emplace(service_id, metadata->GetNextUpdateBegin() - 1).first;
    }
    return found->second;
}

}  // namespace tarvel::server

#include "foundation/network/repository/ServerService.h"

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/model/Constants.h"
#include "foundation/network/repository/ServerServiceRepository.h"

namespace tarvel::server {

std::shared_ptr<SerialisableDictionary> ServerService::GenerateDefaultServiceDictionary(ServiceType service_type) {
    auto dictionary = std::make_shared<SerialisableDictionary>();
    dictionary->Set("upnp_port", std::nullopt);
    dictionary->Set("bandwidth_tracker", std::make_shared<BandwidthTracker>());
    dictionary->Set("bandwidth_rules", std::make_shared<BandwidthRules>());
    if (service_type == SERVER_ADMIN) {
        dictionary->Set("server_bandwidth_tracker", std::make_shared<BandwidthTracker>());
        dictionary->Set("server_bandwidth_rules", std::make_shared<BandwidthRules>());
    } else {
        int64_t now = GetNow();
        auto metadata = std::make_shared<repository::Metadata>();
        metadata->AppendUpdate({}, 0, now, now + UPDATE_DURATION);
        dictionary->Set("metadata", metadata);
    }
    if (service_type == FILE_REPOSITORY) {
        dictionary->Set("log_uploader_ips", false);
        dictionary->Set("max_storage", std::nullopt);
    }
    return dictionary;
}

ServerServicePtr ServerService::GenerateService(ServiceKey service_key, ServiceType service_type, std::string name,
                                                int port, std::shared_ptr<SerialisableDictionary> dictionary) {
    if (!dictionary) dictionary = GenerateDefaultServiceDictionary(service_type);
    auto make = [&]<class Service>() -> ServerServicePtr {
        return std::make_shared<Service>(std::move(service_key), service_type, std::move(name), port, *dictionary);
    };
    switch (service_type) {
        case TAG_REPOSITORY:
            return make.operator()<ServerServiceRepositoryTag>();
        case FILE_REPOSITORY:
            return make.operator()<ServerServiceRepositoryFile>();
        case SERVER_ADMIN:
            return make.operator()<ServerServiceAdmin>();
        default:
            throw TarvelException(fmt::format("A server cannot run a {}!", service_string_lookup[service_type]));
    }
}

ServerService::ServerService(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                             const SerialisableDictionary& dictionary)
    : bandwidth_tracker_(dictionary.Get<BandwidthTracker>("bandwidth_tracker")),
      service_key_(std::move(service_key)),
      service_type_(service_type),
      upnp_port_(dictionary.Get<std::optional<int>>("upnp_port")),
      name_(std::move(name)),
      port_(port) {}

std::string ServerService::GetName() const {
    Lock lock(lock_);
    return name_;
}

int ServerService::GetPort() const {
    Lock lock(lock_);
    return port_;
}

std::optional<int> ServerService::GetUPnPPort() const {
    return upnp_port_;
}

void ServerService::SetName(std::string name) {
    Lock lock(lock_);
    name_ = std::move(name);
    *dirty_ = true;
}

void ServerService::SetPort(int port) {
    Lock lock(lock_);
    port_ = port;
    *dirty_ = true;
}

void ServerService::ReportDataUsed(int64_t num_bytes) {
    bandwidth_tracker_->ReportDataUsed(num_bytes);
    SetDirty();
}

void ServerService::ReportRequestUsed() {
    bandwidth_tracker_->ReportRequestUsed();
    SetDirty();
}

bool ServerService::IsDirty() const {
    return *dirty_;
}

void ServerService::SetClean() {
    *dirty_ = false;
}

void ServerService::SetDirty() {
    *dirty_ = true;
}

ServerServicePtr ServerService::Duplicate() const {
    auto [service_key, service_type, name, port, dictionary] = ToTuple();
    return GenerateService(std::move(service_key), service_type, std::move(name), port, std::move(dictionary));
}

namespace {

std::shared_ptr<SerialisableDictionary> GetSettings(const ServerService& service) {
    auto dictionary = std::get<4>(service.ToTuple());
    for (const char* live : {"bandwidth_tracker", "server_bandwidth_tracker", "metadata"}) dictionary->Remove(live);
    return dictionary;
}

}  // namespace

bool ServerService::HasSettingsOf(const ServerService& other) const {
    return service_key_ == other.service_key_ && service_type_ == other.service_type_ && GetName() == other.GetName() &&
           GetPort() == other.GetPort() && GetSettings(*this)->DumpToString() == GetSettings(other)->DumpToString();
}

ServerServicePtr ServerService::WithSettingsOf(const ServerService& edited) const {
    auto dictionary = GetSettings(edited);
    dictionary->SetMissing(GetSerialisableDictionary());
    auto service =
        GenerateService(service_key_, service_type_, edited.GetName(), edited.GetPort(), std::move(dictionary));
    service->dirty_ = dirty_;
    return service;
}

ServerService::DictionaryTuple ServerService::ToTuple() const {
    return {service_key_, service_type_, GetName(), GetPort(), GetSerialisableDictionary().Duplicate()};
}

JsonValue ServerService::ToSerialisableTuple() const {
    return ToJsonList(service_key_, service_type_, GetName(), GetPort(), GetSerialisableDictionary().DumpToString());
}

ServerServicePtr ServerService::GenerateServiceFromSerialisableTuple(const JsonValue& tuple) {
    ServiceKey service_key;
    try {
        service_key = FromJson<Bytes>(At(tuple, 0));
    } catch (const SerialisationException&) {
        throw InsufficientCredentialsException("Could not decode that service key!");
    }
    return GenerateService(std::move(service_key), FromJson<ServiceType>(At(tuple, 1)),
                           FromJson<std::string>(At(tuple, 2)), FromJson<uint16_t>(At(tuple, 3)),
                           CreateFromString<SerialisableDictionary>(FromJson<std::string>(At(tuple, 4))));
}

SerialisableDictionary ServerService::GetSerialisableDictionary() const {
    SerialisableDictionary dictionary;
    dictionary.Set("upnp_port", upnp_port_);
    dictionary.Set("bandwidth_tracker", bandwidth_tracker_);
    return dictionary;
}

ServerServiceRestricted::ServerServiceRestricted(ServiceKey service_key, ServiceType service_type, std::string name,
                                                 int port, const SerialisableDictionary& dictionary)
    : ServerService(std::move(service_key), service_type, std::move(name), port, dictionary),
      bandwidth_rules_(dictionary.Get<BandwidthRules>("bandwidth_rules")) {}

bool ServerServiceRestricted::BandwidthOK() const {
    return bandwidth_rules_->CanStartRequest(*bandwidth_tracker_);
}

SerialisableDictionary ServerServiceRestricted::GetSerialisableDictionary() const {
    SerialisableDictionary dictionary = ServerService::GetSerialisableDictionary();
    dictionary.Set("bandwidth_rules", bandwidth_rules_);
    return dictionary;
}

ServerServiceAdmin::ServerServiceAdmin(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                                       const SerialisableDictionary& dictionary)
    : ServerServiceRestricted(std::move(service_key), service_type, std::move(name), port, dictionary),
      server_bandwidth_rules_(dictionary.Get<BandwidthRules>("server_bandwidth_rules")),
      server_bandwidth_tracker_(dictionary.Get<BandwidthTracker>("server_bandwidth_tracker")) {}

bool ServerServiceAdmin::ServerBandwidthOK() const {
    return server_bandwidth_rules_->CanStartRequest(*server_bandwidth_tracker_);
}

void ServerServiceAdmin::ServerReportDataUsed(int64_t num_bytes) {
    server_bandwidth_tracker_->ReportDataUsed(num_bytes);
    SetDirty();
}

void ServerServiceAdmin::ServerReportRequestUsed() {
    server_bandwidth_tracker_->ReportRequestUsed();
    SetDirty();
}

SerialisableDictionary ServerServiceAdmin::GetSerialisableDictionary() const {
    SerialisableDictionary dictionary = ServerServiceRestricted::GetSerialisableDictionary();
    dictionary.Set("server_bandwidth_tracker", server_bandwidth_tracker_);
    dictionary.Set("server_bandwidth_rules", server_bandwidth_rules_);
    return dictionary;
}

}  // namespace tarvel::server

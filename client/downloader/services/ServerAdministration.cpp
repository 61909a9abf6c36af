#include "client/downloader/services/ServerAdministration.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/seeds/ImportContext.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/serialisation/SerialisableBytesDictionary.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/network/repository/AccountIdentifier.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

// By which port a client reaches a service that was changed on the server. The ports of the server's router are only
// for clients that come through it, and a port that the server doesn't know was forwarded by hand.
int FollowPort(int port, const server::ServerService& former, const server::ServerService& service) {
    if (port == former.GetPort()) return service.GetPort();
    if (port == former.GetUPnPPort()) return service.GetUPnPPort().value_or(service.GetPort());
    return port;
}

// The server deletes what is missing in the list that it is sent. It may have that list already, if the line broke
// before its answer came.
template <class List, class HasSameSettings>
void CheckNobodyElseChanged(std::string_view what, const List& present, const List& former, const List& wanted,
                            const HasSameSettings& has_same_settings) {
    const auto is_present = [&](const List& list) {
        return std::ranges::is_permutation(list, present, has_same_settings);
    };
    if (is_present(former) || is_present(wanted)) return;
    throw VetoException(fmt::format(
        "Somebody else has changed the {} meanwhile, so nothing was changed. Please open this dialog anew.", what));
}

}  // namespace

ServerAdministration::ServerAdministration(const ImportContext& client, const ServiceKey& service_key)
    : client_(&client),
      service_(std::dynamic_pointer_cast<ServiceRestricted>(client.engine.client().services.GetService(service_key))) {
    if (!service_) throw WrongServiceTypeException("That service has no server to administrate!");
}

ServerAdministration::AccountTypes ServerAdministration::GetAccountTypes() const {
    return service_->Request(GET, "account_types").GetArguments().Get<AccountTypes>("account_types");
}

void ServerAdministration::SetAccountTypes(const AccountTypes& former, const AccountTypes& types,
                                           const std::map<Bytes, Bytes>& replacements) const {
    CheckNobodyElseChanged("account types", GetAccountTypes(), former, types, [](const auto& type, const auto& other) {
        return type->ToSerialisableTuple() == other->ToSerialisableTuple();
    });
    auto collapsed = std::make_shared<SerialisableBytesDictionary>();
    for (const auto& [deleted, replacement] : CollapseReplacements(replacements)) collapsed->Set(deleted, replacement);
    SerialisableDictionary arguments;
    arguments.Set("account_types", types);
    arguments.Set("deletee_account_type_keys_to_new_account_type_keys", collapsed);
    service_->Request(POST, "account_types", arguments);
}

std::vector<Bytes> ServerAdministration::GetRegistrationKeys(int64_t num, const Bytes& account_type_key,
                                                             std::optional<int64_t> expires) const {
    SerialisableDictionary arguments;
    arguments.Set("num", num);
    arguments.Set("account_type_key", account_type_key);
    if (expires) arguments.Set("expires", *expires);
    return service_->Request(GET, "registration_keys", arguments)
        .GetArguments()
        .Get<std::vector<Bytes>>("registration_keys");
}

std::string ServerAdministration::GetAccountInfoText(const Bytes& account_key) const {
    SerialisableDictionary arguments;
    arguments.Set("subject_identifier", std::make_shared<repository::AccountIdentifier>(account_key));
    const ServiceAnswer answer = service_->Request(GET, "account_info", arguments);
    std::vector<std::string> lines;
    for (const auto& [name, value] : answer.GetArguments().Get<std::map<std::string, JsonValue>>("account_info")) {
        lines.push_back(fmt::format("{}: {}", name, DumpJson(value)));
    }
    return lines.empty() ? "The server keeps no figures about this account." : JoinTexts(lines, "\n");
}

std::string ServerAdministration::GetUploaderText(const Hash& hash) const {
    SerialisableDictionary arguments;
    arguments.Set("hash", hash);
    const ServiceAnswer answer = service_->Request(GET, "ip", arguments);
    const auto timestamp = answer.GetArguments().Get<int64_t>("timestamp");
    return fmt::format("File Hash: {}\nUploader's IP: {}\nUpload Time (GMT): {}\nUpload Time (Your time): {}",
                       hash.ToHex(), answer.GetArguments().Get<std::string>("ip"),
                       ConvertTimestampToPrettyTime(timestamp, true), ConvertTimestampToPrettyTime(timestamp));
}

ServerAdministration::Services ServerAdministration::GetServices() const {
    return service_->Request(GET, "services").GetArguments().Get<Services>("services");
}

void ServerAdministration::SetServices(const Services& former, const Services& services) const {
    const Services present = GetServices();
    CheckNobodyElseChanged("services", present, former, services,
                           [](const auto& service, const auto& other) { return service->HasSettingsOf(*other); });

    const auto find = [](const Services& list, const ServiceKey& service_key) {
        const auto found = std::ranges::find(list, service_key, &server::ServerService::GetServiceKey);
        return found == list.end() ? nullptr : *found;
    };
    ServerServicesChange change;
    bool comes_through_router = false;
    for (const auto& old : former) {
        if (!find(services, old->GetServiceKey())) change.deleted.push_back(old->GetServiceKey());
        const int port = service_->GetCredentials().GetPort();
        if (old->GetServiceType() == SERVER_ADMIN) {
            comes_through_router = port != old->GetPort() && port == old->GetUPnPPort();
        }
    }
    const auto& own_services = client_->engine.client().services;
    for (const auto& service : services) {
        const ServiceKey& own_key =
            service->GetServiceType() == SERVER_ADMIN ? service_->GetServiceKey() : service->GetServiceKey();
        const auto own = own_services.ServiceExists(own_key)
                             ? std::dynamic_pointer_cast<ServiceRemote>(own_services.GetService(own_key))
                             : nullptr;
        const auto old = find(former, service->GetServiceKey());
        int port = comes_through_router ? service->GetUPnPPort().value_or(service->GetPort()) : service->GetPort();
        if (own && old) {
            port = FollowPort(own->GetCredentials().GetPort(), *old, *service);
            if (port == own->GetCredentials().GetPort()) continue;
        }
        change.services.push_back(service->Duplicate());
        change.services.back()->SetPort(port);
    }
    SerialisableDictionary arguments;
    arguments.Set("services", services);
    arguments.Set("former_services", present);  // which older servers ignore
    change.access_keys = service_->Request(POST, "services", arguments)
                             .GetArguments()
                             .Get<std::map<Bytes, Bytes>>("service_keys_to_access_keys");
    {
        Lock lock(TG::dirty_object_lock);
        client_->db.WriteSynchronous(action::update_server_services, service_->GetServiceKey(), std::move(change));
        client_->engine.client().services.RefreshServices();
    }
    client_->db.CommitChanges();                             // the server tells each access key only once
    client_->publisher.pub(topic::notify_unknown_accounts);  // the database's notice came before the refresh
}

void ServerAdministration::BackUp() const {
    constexpr double POLL_PERIOD = 10;  // seconds
    const int64_t start_time = GetNow();
    service_->Request(POST, "backup");
    ShowText("Server backup started!");
    std::string state;
    do {
        SleepUnlessShuttingDown(POLL_PERIOD);
        state = service_->Request(GET, "busy").GetBytes().str();
    } while (state == "1");
    if (state == "2") return ShowText("The backup failed! The server's log tells why.");
    ShowText(fmt::format("Server backup done in {}!",
                         TimeDeltaToPrettyTimeDelta(static_cast<double>(GetNow() - start_time))));
}

std::map<Bytes, Bytes> CollapseReplacements(std::map<Bytes, Bytes> replacements) {
    for (auto& [deleted, replacement] : replacements) {
        for (size_t steps = 0; replacements.contains(replacement); ++steps) {
            if (steps == replacements.size()) throw DataMissing("The deleted account types replace each other!");
            replacement = Bytes(replacements.at(replacement));
        }
    }
    return replacements;
}

int GetNextFreePort(const ServerAdministration::Services& services) {
    std::set<int> ports;
    for (const auto& service : services) ports.insert(service->GetPort());
    int port = ports.empty() ? DEFAULT_SERVICE_PORT : *ports.rbegin();
    while (ports.contains(port)) port = std::max(1, (port + 1) % 65536);
    return port;
}

}  // namespace tarvel::client

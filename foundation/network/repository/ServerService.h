#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <tuple>

#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "foundation/network/bandwidth/BandwidthRules.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"
#include "foundation/network/http/ServedService.h"

namespace tarvel::server {

class ServerService;
using ServerServicePtr = std::shared_ptr<ServerService>;

// A service of the repository server: what it is, where it listens, and its settings. The server loads its services
// from the database, serves them and saves the dirty ones; an administrator's client edits copies and sends them back.
// Any thread may call it.
class ServerService : public ServedService {
public:
    // The settings of a new service.
    static std::shared_ptr<SerialisableDictionary> GenerateDefaultServiceDictionary(ServiceType service_type);

    // The object of the right class. It takes over the objects in the dictionary; without one it gets the defaults.
    // Throws TarvelException for types that the server does not know.
    static ServerServicePtr GenerateService(ServiceKey service_key, ServiceType service_type, std::string name,
                                            int port, std::shared_ptr<SerialisableDictionary> dictionary = nullptr);

    const ServiceKey& GetServiceKey() const override { return service_key_; }
    ServiceType GetServiceType() const override { return service_type_; }
    std::string GetName() const override;
    int GetPort() const;
    std::optional<int> GetUPnPPort() const;
    void SetName(std::string name);
    void SetPort(int port);

    bool AllowsNonLocalConnections() const override { return true; }
    bool SupportsCORS() const override { return false; }
    bool LogsRequests() const override { return true; }

    bool BandwidthOK() const override { return true; }
    void ReportDataUsed(int64_t num_bytes) override;
    void ReportRequestUsed() override;

    // Call SetClean before taking the form to be saved, so that a change made meanwhile marks it again.
    bool IsDirty() const;
    void SetClean();

    // A copy that shares nothing with this one.
    ServerServicePtr Duplicate() const;

    // The service that replaces this one when an administrator sends it back edited: with the name, the port and the
    // settings of the edited one, but with the traffic and the updates of this one, which went on meanwhile. The two
    // share these, and whether they are dirty, so requests that still hold this one lose nothing.
    virtual ServerServicePtr WithSettingsOf(const ServerService& edited) const;

    // Whether this is the same service with the same name, port and settings. The traffic and the updates may differ.
    bool HasSettingsOf(const ServerService& other) const;

    // The stored form: the server keeps the parts in columns, the last one as its text.
    using DictionaryTuple =
        std::tuple<ServiceKey, ServiceType, std::string, int, std::shared_ptr<SerialisableDictionary>>;
    DictionaryTuple ToTuple() const;

    // Returns the network form, with the dictionary as text. Reading it throws InsufficientCredentialsException for an
    // invalid key.
    JsonValue ToSerialisableTuple() const;
    static ServerServicePtr GenerateServiceFromSerialisableTuple(const JsonValue& tuple);

protected:
    ServerService(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                  const SerialisableDictionary& dictionary);

    // Returns the settings. Nested objects are shared, not copied.
    virtual SerialisableDictionary GetSerialisableDictionary() const;
    void SetDirty();

    const std::shared_ptr<BandwidthTracker> bandwidth_tracker_;

private:
    const ServiceKey service_key_;
    const ServiceType service_type_;
    const std::optional<int> upnp_port_;

    std::string name_ GUARDED_BY(lock_);
    int port_ GUARDED_BY(lock_);
    mutable Mutex lock_;

    std::shared_ptr<std::atomic<bool>> dirty_ = std::make_shared<std::atomic<bool>>(false);
};

// A service that limits its traffic.
class ServerServiceRestricted : public ServerService {
public:
    bool BandwidthOK() const override;

protected:
    ServerServiceRestricted(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                            const SerialisableDictionary& dictionary);
    SerialisableDictionary GetSerialisableDictionary() const override;

private:
    const std::shared_ptr<BandwidthRules> bandwidth_rules_;
};

// The one service through which the server itself is administrated. It also keeps the account of the whole server's
// traffic.
class ServerServiceAdmin : public ServerServiceRestricted {
public:
    ServerServiceAdmin(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                       const SerialisableDictionary& dictionary);

    bool ServerBandwidthOK() const;
    void ServerReportDataUsed(int64_t num_bytes);
    void ServerReportRequestUsed();

protected:
    SerialisableDictionary GetSerialisableDictionary() const override;

private:
    const std::shared_ptr<BandwidthRules> server_bandwidth_rules_;
    const std::shared_ptr<BandwidthTracker> server_bandwidth_tracker_;
};

}  // namespace tarvel::server

// In the arguments of a request a service stands as its sent form.
template <>
struct tarvel::JsonTraits<tarvel::server::ServerServicePtr> {
    static JsonValue Write(const server::ServerServicePtr& service) { return service->ToSerialisableTuple(); }
    static server::ServerServicePtr Read(const JsonValue& value) {
        return server::ServerService::GenerateServiceFromSerialisableTuple(value);
    }
};

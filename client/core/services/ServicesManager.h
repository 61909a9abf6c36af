#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/core/services/KnownServices.h"
#include "client/core/services/Service.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class SerialQueue;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

// The client's services in memory: whoever needs one asks here by its key, for those of some types, or by its name. The
// service objects are shared, not copied; a change of the list replaces the whole list. Owned by the controller, which
// makes it first of all managers. Any thread may call it, and none waits.
//
// Besides those of the database there is one service under TEST_SERVICE_KEY, which lists leave out.
class ServicesManager : public KnownServices, public std::enable_shared_from_this<ServicesManager> {
public:
    explicit ServicesManager(Publisher& publisher);

    // Reads the services. From the first call on they are read again whenever the database has others, so the database
    // must outlive the publisher's last message. Not for the database's thread.
    // With a queue, those later reads happen there and do not hold up the topics.
    void Refresh(TarvelDB& db, SerialQueue* queue = nullptr);
    void RefreshServices();

    // What services need of later parts of the client: the network engine, and whether the user paused all
    // repositories.
    ServiceSurroundings& GetSurroundings() { return *surroundings_; }

    // The first three throw DataMissing for an unknown key.
    ServicePtr GetService(const ServiceKey& service_key) const;
    std::string GetName(const ServiceKey& service_key) const { return GetService(service_key)->GetName(); }
    ServiceType GetServiceType(const ServiceKey& service_key) const {
        return GetService(service_key)->GetServiceType();
    }
    bool ServiceExists(const ServiceKey& service_key) const;

    // An empty list selects all types.
    using Types = std::vector<ServiceType>;
    std::vector<ServiceKey> GetServiceKeys(const Types& desired_types = {}) const;  // also the test service's
    // The result is sorted by name, or shuffled so that background work does not always start with the same service.
    std::vector<ServicePtr> GetServices(const Types& desired_types = {}, bool randomised = true) const;

    // Returns the first service with this name. Throws DataMissing when there is none.
    ServiceKey GetServiceKeyFromName(const Types& allowed_types, const std::string& name) const;

    // Both keep the order of the keys.
    std::vector<ServiceKey> Filter(const std::vector<ServiceKey>& service_keys, const Types& desired_types) const;
    std::vector<ServiceKey> FilterValidServiceKeys(const std::vector<ServiceKey>& service_keys) const;

    std::optional<KnownService> FindKnownService(const ServiceKey& service_key) const override;
    std::vector<KnownService> GetKnownServices(const std::vector<ServiceType>& types) const override;

private:
    struct Services {
        std::map<ServiceKey, ServicePtr> by_key;
        std::vector<ServicePtr> by_name;  // without the test service
    };

    void SetServices(std::vector<ServicePtr> services);

    Publisher& publisher_;
    const std::shared_ptr<ServiceSurroundings> surroundings_;
    const ServicePtr test_service_;
    std::atomic<TarvelDB*> db_{nullptr};
    Snapshot<Services> services_;
    Mutex refresh_lock_;  // one refresh at a time, so that the newest stays. The database's thread never takes it
};

}  // namespace tarvel::client

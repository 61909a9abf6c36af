#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <tuple>

#include "foundation/base/Bytes.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

class Service;
class ServiceNetwork;
using ServicePtr = std::shared_ptr<Service>;
using ServiceDictionaryPtr = std::shared_ptr<SerialisableDictionary>;

// What the services of the running client use of it. The ServicesManager gives it to each service that it holds. Other
// services, such as one that is being edited, have none: they tell nobody of changes, and send no requests.
struct ServiceSurroundings {
    explicit ServiceSurroundings(Publisher& publisher) : publisher(publisher) {}

    Publisher& publisher;
    // This is null until the network engine runs. The engine outlives every thread that may send requests.
    std::atomic<ServiceNetwork*> network{nullptr};
    std::atomic<bool> pause_repo_sync{false};  // the user paused all repositories
};

// Whatever the client keeps content for or talks to: file domains, tag and rating services, repositories, the client
// API, ... The services manager and the database share these objects; any thread may call them.
//
// Each change of the settings marks the service dirty, and the database saves dirty services now and then. Taking the
// settings to save them marks it clean in the same step, so that a change made meanwhile is saved the next time;
// whoever fails to save them marks it dirty again.
//
// A service never waits for the database or the network while it holds its lock.
class Service : public std::enable_shared_from_this<Service> {
public:
    // The dictionary holds every setting of its type. Use GenerateService, which sees to that.
    Service(ServiceKey service_key, ServiceType service_type, std::string name,
            const SerialisableDictionary& dictionary);
    virtual ~Service() = default;
    Service(const Service&) = delete;
    Service& operator=(const Service&) = delete;

    const ServiceKey& GetServiceKey() const { return service_key_; }
    ServiceType GetServiceType() const { return service_type_; }

    std::string GetName() const;
    void SetName(std::string name);  // does not mark it dirty

    // Which tests a caller is interested in.
    struct Tests {
        bool external_communication = true;
        bool bandwidth = true;
        bool account = true;
    };
    // Throws an exception that says why the service cannot work. Local content services always work.
    virtual void CheckFunctional(Tests tests) const;
    void CheckFunctional() const { CheckFunctional(Tests()); }
    bool IsFunctional(Tests tests) const;
    bool IsFunctional() const { return IsFunctional(Tests()); }
    // "service is functional", or what keeps it from working.
    virtual std::string GetStatusString() const;
    std::string GetStatusString(Tests tests) const;

    // The settings, to be saved. Objects that have a lock of their own, such as a bandwidth tracker, are shared with
    // the service; all else is a copy.
    ServiceDictionaryPtr GetSerialisableDictionary();

    bool IsDirty() const;
    void SetDirty();  // publishes service_updated
    void SetClean();

    // A new object with the settings of this one. The two share the objects that have a lock of their own.
    ServicePtr Duplicate() const;
    std::tuple<ServiceKey, ServiceType, std::string, ServiceDictionaryPtr> ToTuple() const;

    void SetSurroundings(std::shared_ptr<ServiceSurroundings> surroundings);

protected:
    // Subclasses override these to add their own settings and their own dirty state.
    virtual SerialisableDictionary CollectSettings() const REQUIRES(lock_);
    virtual bool HasChanges() const REQUIRES(lock_);
    virtual void ForgetChanges() REQUIRES(lock_);

    // Whoever changes a setting marks the service dirty under the same lock, and tells of it once the lock is free; of
    // what must not be lost, so that the controller saves it at once.
    void MarkDirty() REQUIRES(lock_) { dirty_ = true; }
    void PublishUpdated() EXCLUDES(lock_);
    void PublishImportantDirt() EXCLUDES(lock_);

    std::shared_ptr<ServiceSurroundings> GetSurroundings() const EXCLUDES(lock_);

    mutable Mutex lock_;

private:
    const ServiceKey service_key_;
    const ServiceType service_type_;
    std::string name_ GUARDED_BY(lock_);
    bool dirty_ GUARDED_BY(lock_) = false;
    std::shared_ptr<ServiceSurroundings> surroundings_ GUARDED_BY(lock_);
};

// The object of the right class. Settings that an older record lacks get their defaults. Throws SerialisationException
// for a setting of the wrong kind.
ServicePtr GenerateService(ServiceKey service_key, ServiceType service_type, std::string name,
                           const SerialisableDictionary& dictionary = {});

SerialisableDictionary GenerateDefaultServiceDictionary(ServiceType service_type);

}  // namespace tarvel::client

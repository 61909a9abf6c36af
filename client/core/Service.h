#pragma once

#include <memory>
#include <string>

#include "foundation/base/Bytes.h"
#include "foundation/base/Enumerations.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/SerialisableDictionary.h"

namespace tarvel::client {

class Service;
using ServicePtr = std::shared_ptr<Service>;
using ServiceDictionaryPtr = std::shared_ptr<SerialisableDictionary>;

// Whatever the client keeps content for or talks to: file domains, tag and rating services, repositories, the client
// API, … The services manager and the database share these objects; any thread may call them.
//
// Each change of the settings marks the service dirty, and the database saves dirty services now and then. Taking the
// settings to save them marks it clean, so that a change made meanwhile is saved the next time.
class Service {
public:
    // The dictionary holds every setting that its type has; see GenerateService.
    Service(ServiceKey service_key, ServiceType service_type, std::string name, SerialisableDictionary dictionary);
    virtual ~Service() = default;
    Service(const Service&) = delete;
    Service& operator=(const Service&) = delete;

    const ServiceKey& GetServiceKey() const { return service_key_; }
    ServiceType GetServiceType() const { return service_type_; }

    std::string GetName() const;
    void SetName(std::string name);

    // A copy of the settings, to be saved. Objects in it, such as a bandwidth tracker, are shared with the service.
    ServiceDictionaryPtr GetSerialisableDictionary();

    virtual bool IsDirty() const;
    virtual void SetDirty();
    virtual void SetClean();

protected:
    mutable Mutex lock_;
    std::string name_ GUARDED_BY(lock_);
    SerialisableDictionary dictionary_ GUARDED_BY(lock_);

private:
    const ServiceKey service_key_;
    const ServiceType service_type_;
    bool dirty_ GUARDED_BY(lock_) = false;
};

// The service of a stored row. Settings that an older row lacks get their defaults.
ServicePtr GenerateService(ServiceKey service_key, ServiceType service_type, std::string name,
                           const SerialisableDictionary& dictionary);
ServicePtr GenerateService(ServiceKey service_key, ServiceType service_type, std::string name);

SerialisableDictionary GenerateDefaultServiceDictionary(ServiceType service_type);

}  // namespace tarvel::client

#include "client/core/services/ServicesManager.h"

#include <algorithm>
#include <random>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/services/ServiceLocalRating.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/StableSort.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/SerialQueue.h"

namespace tarvel::client {

namespace {

bool IsWanted(const Service& service, const ServicesManager::Types& types) {
    return types.empty() || Contains(types, service.GetServiceType());
}

KnownService Describe(const Service& service) {
    KnownService result{service.GetServiceKey(), service.GetServiceType(), service.GetName()};
    if (auto numerical = dynamic_cast<const ServiceLocalRatingNumerical*>(&service)) {
        result.num_stars = numerical->GetNumStars();
        result.allow_zero = numerical->AllowZero();
    }
    return result;
}

}  // namespace

ServicesManager::ServicesManager(Publisher& publisher)
    : publisher_(publisher),
      surroundings_(std::make_shared<ServiceSurroundings>(publisher)),
      test_service_(GenerateService(TEST_SERVICE_KEY, TEST_SERVICE, "test service")) {
    SetServices({});
}

void ServicesManager::Refresh(TarvelDB& db, SerialQueue* queue) {
    bool first = db_.exchange(&db) == nullptr;
    if (first) {
        publisher_.sub(topic::notify_new_services_data, weak_from_this(), [this, queue] {
            if (!queue) return RefreshServices();
            queue->Add([self = shared_from_this()] {
                self->RefreshServices();
                // The database's own notices came too early: an account fetched since went to a replaced object.
                self->publisher_.pub(topic::notify_new_services_gui);
                self->publisher_.pub(topic::notify_unknown_accounts);
            });
        });
    }
    RefreshServices();
}

void ServicesManager::RefreshServices() {
    Lock lock(refresh_lock_);
    SetServices(db_.load()->Read(action::services, {}));
}

void ServicesManager::SetServices(std::vector<ServicePtr> services) {
    std::vector<std::pair<std::string, ServicePtr>> names;
    for (const ServicePtr& service : services) names.emplace_back(service->GetName(), service);
    StableSort(names, [](const auto& a, const auto& b) { return a.first < b.first; });

    auto result = std::make_shared<Services>();
    for (auto& [name, service] : names) {
        service->SetSurroundings(surroundings_);
        result->by_key[service->GetServiceKey()] = service;
        result->by_name.push_back(std::move(service));
    }
    result->by_key[TEST_SERVICE_KEY] = test_service_;
    services_.Store(std::move(result));
}

ServicePtr ServicesManager::GetService(const ServiceKey& service_key) const {
    auto services = services_.Load();
    auto found = services->by_key.find(service_key);
    if (found == services->by_key.end()) throw DataMissing("That service was not found!");
    return found->second;
}

bool ServicesManager::ServiceExists(const ServiceKey& service_key) const {
    return services_.Load()->by_key.contains(service_key);
}

std::vector<ServiceKey> ServicesManager::GetServiceKeys(const Types& desired_types) const {
    auto services = services_.Load();
    std::vector<ServiceKey> result;
    for (const auto& [service_key, service] : services->by_key) {
        if (IsWanted(*service, desired_types)) result.push_back(service_key);
    }
    return result;
}

std::vector<ServicePtr> ServicesManager::GetServices(const Types& desired_types, bool randomised) const {
    auto services = services_.Load();
    std::vector<ServicePtr> result;
    for (const ServicePtr& service : services->by_name) {
        if (IsWanted(*service, desired_types)) result.push_back(service);
    }
    if (randomised) {
        thread_local std::minstd_rand random(std::random_device{}());
        std::ranges::shuffle(result, random);
    }
    return result;
}

ServiceKey ServicesManager::GetServiceKeyFromName(const Types& allowed_types, const std::string& name) const {
    for (const ServicePtr& service : GetServices(allowed_types, false)) {
        if (service->GetName() == name) return service->GetServiceKey();
    }
    throw DataMissing(fmt::format("There is no service named \"{}\"!", name));
}

std::vector<ServiceKey> ServicesManager::Filter(const std::vector<ServiceKey>& service_keys,
                                                const Types& desired_types) const {
    std::vector<ServiceKey> result;
    for (const ServiceKey& service_key : service_keys) {
        if (IsWanted(*GetService(service_key), desired_types)) result.push_back(service_key);
    }
    return result;
}

std::vector<ServiceKey> ServicesManager::FilterValidServiceKeys(const std::vector<ServiceKey>& service_keys) const {
    auto services = services_.Load();
    std::vector<ServiceKey> result;
    std::ranges::copy_if(service_keys, std::back_inserter(result),
                         [&](const ServiceKey& service_key) { return services->by_key.contains(service_key); });
    return result;
}

std::optional<KnownService> ServicesManager::FindKnownService(const ServiceKey& service_key) const {
    auto services = services_.Load();
    auto found = services->by_key.find(service_key);
    if (found == services->by_key.end()) return std::nullopt;
    return Describe(*found->second);
}

std::vector<KnownService> ServicesManager::GetKnownServices(const std::vector<ServiceType>& types) const {
    std::vector<KnownService> result;
    for (const ServicePtr& service : GetServices(types, false)) result.push_back(Describe(*service));
    return result;
}

}  // namespace tarvel::client

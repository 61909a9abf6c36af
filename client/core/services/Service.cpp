#include "client/core/services/Service.h"

#include <map>

#include "client/core/Topics.h"
#include "client/core/display/Ratings.h"
#include "client/core/services/ServiceIPFS.h"
#include "client/core/services/ServiceLocalRating.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServiceLocalTag.h"
#include "client/core/services/ServiceRepository.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

Service::Service(ServiceKey service_key, ServiceType service_type, std::string name, const SerialisableDictionary&)
    : service_key_(std::move(service_key)), service_type_(service_type), name_(std::move(name)) {}

std::string Service::GetName() const {
    Lock lock(lock_);
    return name_;
}

void Service::SetName(std::string name) {
    Lock lock(lock_);
    name_ = std::move(name);
}

void Service::CheckFunctional(Tests) const {}

bool Service::IsFunctional(Tests tests) const {
    try {
        CheckFunctional(tests);
        return true;
    } catch (const NetworkException&) {
        return false;
    }
}

std::string Service::GetStatusString() const {
    return GetStatusString(Tests());
}

std::string Service::GetStatusString(Tests tests) const {
    try {
        CheckFunctional(tests);
        return "service is functional";
    } catch (const NetworkException& error) {
        return error.what();
    }
}

ServiceDictionaryPtr Service::GetSerialisableDictionary() {
    Lock lock(lock_);
    ForgetChanges();
    return std::make_shared<SerialisableDictionary>(CollectSettings());
}

bool Service::IsDirty() const {
    Lock lock(lock_);
    return HasChanges();
}

void Service::SetDirty() {
    {
        Lock lock(lock_);
        MarkDirty();
    }
    PublishUpdated();
}

void Service::SetClean() {
    Lock lock(lock_);
    ForgetChanges();
}

ServicePtr Service::Duplicate() const {
    Lock lock(lock_);
    return GenerateService(service_key_, service_type_, name_, CollectSettings());
}

std::tuple<ServiceKey, ServiceType, std::string, ServiceDictionaryPtr> Service::ToTuple() const {
    Lock lock(lock_);
    return {service_key_, service_type_, name_, std::make_shared<SerialisableDictionary>(CollectSettings())};
}

void Service::SetSurroundings(std::shared_ptr<ServiceSurroundings> surroundings) {
    Lock lock(lock_);
    surroundings_ = std::move(surroundings);
}

std::shared_ptr<ServiceSurroundings> Service::GetSurroundings() const {
    Lock lock(lock_);
    return surroundings_;
}

SerialisableDictionary Service::CollectSettings() const {
    return {};
}

bool Service::HasChanges() const {
    return dirty_;
}

void Service::ForgetChanges() {
    dirty_ = false;
}

void Service::PublishUpdated() {
    if (auto surroundings = GetSurroundings()) surroundings->publisher.pub(topic::service_updated, shared_from_this());
}

void Service::PublishImportantDirt() {
    PublishUpdated();
    if (auto surroundings = GetSurroundings()) surroundings->publisher.pub(topic::important_dirt_to_clean);
}

ServicePtr GenerateService(ServiceKey service_key, ServiceType service_type, std::string name,
                           const SerialisableDictionary& dictionary) {
    SerialisableDictionary settings = dictionary;
    settings.SetMissing(GenerateDefaultServiceDictionary(service_type));

    auto generate = [&]<class T>(std::type_identity<T>) -> ServicePtr {
        return std::make_shared<T>(std::move(service_key), service_type, std::move(name), settings);
    };
    if (service_type == LOCAL_TAG) return generate(std::type_identity<ServiceLocalTag>());
    if (service_type == LOCAL_RATING_LIKE) return generate(std::type_identity<ServiceLocalRatingLike>());
    if (service_type == LOCAL_RATING_NUMERICAL) return generate(std::type_identity<ServiceLocalRatingNumerical>());
    if (Contains(REPOSITORIES, service_type)) return generate(std::type_identity<ServiceRepository>());
    if (Contains(RESTRICTED_SERVICES, service_type)) return generate(std::type_identity<ServiceRestricted>());
    if (service_type == IPFS) return generate(std::type_identity<ServiceIPFS>());
    if (service_type == LOCAL_BOORU) return generate(std::type_identity<ServiceLocalBooru>());
    if (service_type == CLIENT_API_SERVICE) return generate(std::type_identity<ServiceClientAPI>());
    return generate(std::type_identity<Service>());
}

namespace {

repository::Credentials GetDefaultAddress(ServiceType service_type) {
    if (service_type == IPFS) return {"127.0.0.1", 5001};
    return {"hostname", service_type == SERVER_ADMIN ? DEFAULT_SERVER_ADMIN_PORT : DEFAULT_SERVICE_PORT};
}

}  // namespace

SerialisableDictionary GenerateDefaultServiceDictionary(ServiceType service_type) {
    SerialisableDictionary dictionary;
    if (Contains(REMOTE_SERVICES, service_type)) {
        dictionary.Set("credentials", std::make_shared<repository::Credentials>(GetDefaultAddress(service_type)));
        dictionary.Set("no_requests_reason", "");
        dictionary.Set("no_requests_until", 0);
    }
    if (Contains(RESTRICTED_SERVICES, service_type)) {
        dictionary.Set("account", repository::Account::GenerateUnknownAccount());
        dictionary.Set("next_account_sync", 0);
    }
    if (Contains(REPOSITORIES, service_type)) {
        dictionary.Set("metadata", std::make_shared<repository::Metadata>());
        dictionary.Set("paused", false);
    }
    if (service_type == IPFS) {
        dictionary.Set("multihash_prefix", "");
        dictionary.Set("use_nocopy", false);
        dictionary.Set("nocopy_abs_path_translations", std::map<std::string, std::string>());
    }
    if (service_type == LOCAL_BOORU || service_type == CLIENT_API_SERVICE) {
        dictionary.Set("port", std::nullopt);
        dictionary.Set("upnp_port", std::nullopt);
        dictionary.Set("bandwidth_tracker", std::make_shared<BandwidthTracker>());
        dictionary.Set("bandwidth_rules", std::make_shared<BandwidthRules>());
        dictionary.Set("support_cors", false);
        dictionary.Set("log_requests", false);
        dictionary.Set("external_scheme_override", std::nullopt);
        dictionary.Set("external_host_override", std::nullopt);
        dictionary.Set("external_port_override", std::nullopt);
        dictionary.Set("allow_non_local_connections", service_type == LOCAL_BOORU);
    }
    if (Contains(RATINGS_SERVICES, service_type)) {
        dictionary.Set("shape", RATING_SHAPE_CIRCLE);
        dictionary.Set("colours", service_type == LOCAL_RATING_LIKE        ? default_like_colours
                                  : service_type == LOCAL_RATING_NUMERICAL ? default_numerical_colours
                                                                           : RatingColours());
    }
    if (service_type == LOCAL_RATING_NUMERICAL) {
        dictionary.Set("num_stars", 5);
        dictionary.Set("allow_zero", true);
    }
    return dictionary;
}

}  // namespace tarvel::client

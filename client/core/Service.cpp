#include "client/core/Service.h"

#include <algorithm>
#include <map>

#include "client/core/Ratings.h"
#include "foundation/network/Account.h"
#include "foundation/network/BandwidthRules.h"
#include "foundation/network/BandwidthTracker.h"
#include "foundation/network/Credentials.h"
#include "foundation/network/Metadata.h"

namespace tarvel::client {

Service::Service(ServiceKey service_key, ServiceType service_type, std::string name, SerialisableDictionary dictionary)
    : name_(std::move(name)),
      dictionary_(std::move(dictionary)),
      service_key_(std::move(service_key)),
      service_type_(service_type) {}

std::string Service::GetName() const {
    Lock lock(lock_);
    return name_;
}

void Service::SetName(std::string name) {
    Lock lock(lock_);
    name_ = std::move(name);
}

ServiceDictionaryPtr Service::GetSerialisableDictionary() {
    SetClean();
    Lock lock(lock_);
    return std::make_shared<SerialisableDictionary>(dictionary_);
}

bool Service::IsDirty() const {
    Lock lock(lock_);
    return dirty_;
}

void Service::SetDirty() {
    Lock lock(lock_);
    dirty_ = true;
}

void Service::SetClean() {
    Lock lock(lock_);
    dirty_ = false;
}

ServicePtr GenerateService(ServiceKey service_key, ServiceType service_type, std::string name,
                           const SerialisableDictionary& dictionary) {
    SerialisableDictionary complete = dictionary;
    complete.SetMissing(GenerateDefaultServiceDictionary(service_type));
    return std::make_shared<Service>(std::move(service_key), service_type, std::move(name), std::move(complete));
}

ServicePtr GenerateService(ServiceKey service_key, ServiceType service_type, std::string name) {
    return GenerateService(std::move(service_key), service_type, std::move(name), {});
}

SerialisableDictionary GenerateDefaultServiceDictionary(ServiceType service_type) {
    auto is_one_of = [service_type](const auto& types) { return std::ranges::count(types, service_type) > 0; };
    SerialisableDictionary dictionary;

    if (is_one_of(REMOTE_SERVICES)) {
        dictionary.Set("credentials", service_type == IPFS
                                          ? std::make_shared<repository::Credentials>("127.0.0.1", 5001)
                                          : std::make_shared<repository::Credentials>("hostname", 45871));
        dictionary.Set("no_requests_reason", "");
        dictionary.Set("no_requests_until", 0);
    }
    if (is_one_of(RESTRICTED_SERVICES)) {
        dictionary.Set("account", repository::Account::GenerateSerialisableTupleFromAccount(
                                      *repository::Account::GenerateUnknownAccount()));
        dictionary.Set("next_account_sync", 0);
    }
    if (is_one_of(REPOSITORIES)) {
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
    if (is_one_of(RATINGS_SERVICES)) {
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

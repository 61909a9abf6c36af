#include "client/core/services/ServiceIPFS.h"

namespace tarvel::client {

ServiceIPFS::ServiceIPFS(ServiceKey service_key, ServiceType service_type, std::string name,
                         const SerialisableDictionary& dictionary)
    : ServiceRemote(std::move(service_key), service_type, std::move(name), dictionary),
      multihash_prefix_(dictionary.Get<std::string>("multihash_prefix")),
      use_nocopy_(dictionary.Get<bool>("use_nocopy")),
      nocopy_path_translations_(dictionary.Get<std::map<std::string, std::string>>("nocopy_abs_path_translations")) {}

void ServiceIPFS::CheckFunctional(Tests tests) const {
    tests.bandwidth = false;
    ServiceRemote::CheckFunctional(tests);
}

SerialisableDictionary ServiceIPFS::CollectSettings() const {
    SerialisableDictionary dictionary = ServiceRemote::CollectSettings();
    dictionary.Set("multihash_prefix", multihash_prefix_);
    dictionary.Set("use_nocopy", use_nocopy_);
    dictionary.Set("nocopy_abs_path_translations", nocopy_path_translations_);
    return dictionary;
}

}  // namespace tarvel::client

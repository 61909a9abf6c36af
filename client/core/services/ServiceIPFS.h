#pragma once

#include <map>
#include <string>

#include "client/core/services/ServiceRemote.h"

namespace tarvel::client {

// A daemon through which files are shared with everybody. Its own settings never change: the user's edits make a new
// object.
class ServiceIPFS : public ServiceRemote {
public:
    ServiceIPFS(ServiceKey service_key, ServiceType service_type, std::string name,
                const SerialisableDictionary& dictionary);

    using ServiceRemote::CheckFunctional;
    void CheckFunctional(Tests tests) const override;  // whatever the bandwidth rules say: requests override them

    const std::string& GetMultihashPrefix() const { return multihash_prefix_; }
    // The daemon reads the client's files where they are, instead of a copy.
    bool UsesNoCopy() const { return use_nocopy_; }
    // The client's file folders as the daemon sees them.
    const std::map<std::string, std::string>& GetNoCopyPathTranslations() const { return nocopy_path_translations_; }

protected:
    SerialisableDictionary CollectSettings() const override REQUIRES(lock_);

private:
    const std::string multihash_prefix_;
    const bool use_nocopy_;
    const std::map<std::string, std::string> nocopy_path_translations_;
};

}  // namespace tarvel::client

#pragma once

#include <set>
#include <vector>

#include "client/media/lists/Media.h"

namespace tarvel::client {

class ServicesManager;

using ServiceKeySet = std::set<ServiceKey>;

// The services that hold files elsewhere, and what the user's accounts may do on them.
struct RemoteFileServices {
    static RemoteFileServices From(const ServicesManager& services);

    ServiceKeySet repositories;
    ServiceKeySet ipfs;
    ServiceKeySet may_upload;
    ServiceKeySet may_petition;  // without those of may_resolve
    ServiceKeySet may_resolve;
};

// Where the selected entries are among the remote services, and what can be done with them there.
struct RemoteFileFacts {
    RemoteFileFacts(const std::vector<MediaPtr>& selected, const RemoteFileServices& services);

    // The services of one kind on which entries have some state.
    struct Spread {
        ServiceKeySet any;
        ServiceKeySet common;     // all entries
        ServiceKeySet disparate;  // some but not all
    };
    struct Locations {
        Spread current, pending, petitioned, deleted;
    };
    Locations repositories;
    Locations ipfs;

    ServiceKeySet uploadable, downloadable, petitionable, deletable, pinnable, unpinnable;
    bool any_downloading = false;
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

class KnownServices;

// Where one file lives among the file services, whether it is in the inbox, and which URLs it is known by. Never
// changes once it is shared: an update makes another one.
struct LocationsManager {
    std::map<ServiceKey, std::optional<int64_t>> current;  // with the time at which the file arrived there
    std::set<ServiceKey> deleted;
    std::set<ServiceKey> pending;
    std::set<ServiceKey> petitioned;
    bool inbox = false;
    std::set<std::string> urls;
    std::map<ServiceKey, std::vector<std::string>> service_filenames;
    std::optional<int64_t> file_modified_timestamp;

    bool IsLocal() const;  // its bytes are here
    bool IsRemote() const { return !IsLocal(); }
    bool IsTrashed() const;
    bool IsDownloading() const;
    bool ShouldIdeallyHaveThumbnail() const { return !current.empty(); }
    std::optional<int64_t> GetTimestamp(const ServiceKey& service_key) const;

    // The same without "local files", "trash" and "all local files".
    std::set<ServiceKey> GetCurrentRemote() const;
    std::set<ServiceKey> GetDeletedRemote() const;
    std::set<ServiceKey> GetPendingRemote() const;
    std::set<ServiceKey> GetPetitionedRemote() const;

    // A line for each file repository and IPFS service that has the file, "(+)" where it is pending and "(-)" where it
    // is petitioned; sorted by service name.
    std::vector<std::string> GetRemoteLocationStrings(const KnownServices& services) const;

    bool operator==(const LocationsManager&) const = default;

    // These return the same object when nothing changes.
    using Ptr = std::shared_ptr<const LocationsManager>;
    static Ptr ProcessContentUpdate(const Ptr& locations, const ServiceKey& service_key, const ContentUpdate& update);
    static Ptr DeletePending(const Ptr& locations, const ServiceKey& service_key);
    static Ptr ResetService(const Ptr& locations, const ServiceKey& service_key);
};

}  // namespace tarvel::client

#pragma once

#include <string>
#include <vector>

#include "client/core/services/ServiceRestricted.h"
#include "client/downloader/services/RepositorySync.h"

namespace tarvel::client {

// One download pass of one repository: its metadata, the missing update files, the missing thumbnails. The caller holds
// the repository's download lock.
class RepositorySync::Download {
public:
    Download(RepositorySync& sync, const ServiceRepository& service, std::optional<int64_t> stop_time);

    void Run();

private:
    std::shared_ptr<ServiceRepository> GetServiceIfFunctional() const;  // null when the pass has to stop

    void SyncDownloadMetadata();
    void SyncDownloadUpdates();
    void SyncThumbnails();

    // Shows a popup while it calls `download` for each hash, until that returns false.
    using DownloadOne = std::function<bool(ServiceRepository&, const Hash&)>;
    void DownloadEach(std::string_view item, const std::vector<Hash>& hashes, const DownloadOne& download);
    bool DownloadUpdate(ServiceRepository& service, const Hash& hash);

    // Returns nullopt after a network error or a cancellation, but throws NotFoundException. `what` names the thing in
    // the log.
    template <class Value>
    std::optional<ServiceAnswer> Get(ServiceRepository& service, std::string_view what, std::string_view command,
                                     std::string_view argument, const Value& value);

    RepositorySync& sync_;
    const ImportContext& client_;
    const ServiceKey service_key_;
    const std::string name_;
    const std::optional<int64_t> stop_time_;
    JobKeyPtr popup_;  // while there is one
    State& state_;
};

}  // namespace tarvel::client

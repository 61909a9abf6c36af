#include "client/gui/pages/thumbnails/RemoteFileFacts.h"

#include "client/core/services/ServiceRestricted.h"
#include "client/core/services/ServicesManager.h"

namespace tarvel::client {

RemoteFileServices RemoteFileServices::From(const ServicesManager& services) {
    RemoteFileServices result;
    for (const ServicePtr& service : services.GetServices({IPFS}, false)) result.ipfs.insert(service->GetServiceKey());
    for (const ServicePtr& service : services.GetServices({FILE_REPOSITORY}, false)) {
        const ServiceKey& key = service->GetServiceKey();
        const auto& repository = static_cast<const ServiceRestricted&>(*service);
        result.repositories.insert(key);
        if (repository.HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE)) result.may_upload.insert(key);
        if (repository.HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_OVERRULE)) {
            result.may_resolve.insert(key);
        } else if (repository.HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_PETITION)) {
            result.may_petition.insert(key);
        }
    }
    return result;
}

RemoteFileFacts::RemoteFileFacts(const std::vector<MediaPtr>& selected, const RemoteFileServices& services) {
    ServiceKeySet service_keys = services.repositories;
    service_keys.insert(services.ipfs.begin(), services.ipfs.end());
    for (const ServiceKey& key : service_keys) {
        const bool is_ipfs = services.ipfs.contains(key);
        const bool may_resolve = services.may_resolve.contains(key);
        size_t num_current = 0, num_pending = 0, num_petitioned = 0, num_deleted = 0;
        bool any_absent = false, any_uploadable = false, any_downloadable = false, any_removable = false;
        for (const MediaPtr& entry : selected) {
            const LocationsManager::Ptr locations = entry->GetLocationsManager();
            const bool current = locations->current.contains(key);
            const bool pending = locations->pending.contains(key);
            const bool petitioned = locations->petitioned.contains(key);
            const bool deleted = locations->deleted.contains(key);
            num_current += current;
            num_pending += pending;
            num_petitioned += petitioned;
            num_deleted += deleted;

            const bool absent = locations->IsLocal() && !current && !pending;
            any_absent |= absent;
            any_uploadable |= absent && (!deleted || may_resolve);
            any_downloadable |= current && !locations->IsLocal() && !locations->IsDownloading();
            any_removable |= current && !petitioned;
            any_downloading |= locations->IsDownloading();
        }

        auto note = [&](Spread& spread, size_t count) {
            if (count == 0) return;
            spread.any.insert(key);
            (count == selected.size() ? spread.common : spread.disparate).insert(key);
        };
        Locations& kind = is_ipfs ? ipfs : repositories;
        note(kind.current, num_current);
        note(kind.pending, num_pending);
        note(kind.petitioned, num_petitioned);
        note(kind.deleted, num_deleted);

        if (any_downloadable) downloadable.insert(key);
        if (any_uploadable && services.may_upload.contains(key)) uploadable.insert(key);
        if (any_removable && services.may_petition.contains(key)) petitionable.insert(key);
        if (any_removable && may_resolve) deletable.insert(key);
        if (any_absent && is_ipfs) pinnable.insert(key);
        if (any_removable && is_ipfs) unpinnable.insert(key);
    }
}

}  // namespace tarvel::client

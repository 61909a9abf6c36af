#include "client/media/results/LocationsManager.h"

#include "client/core/ClientConstants.h"
#include "client/core/services/KnownServices.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

std::set<ServiceKey> WithoutLocal(std::set<ServiceKey> service_keys) {
    for (const ServiceKey& local : {LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY, COMBINED_LOCAL_FILE_SERVICE_KEY}) {
        service_keys.erase(local);
    }
    return service_keys;
}

// The changes below follow what the database does with the same update, so that a record that somebody holds always
// equals the one that the database would build.

void Add(LocationsManager& file, const ServiceKey& service_key, int64_t timestamp) {
    file.deleted.erase(service_key);
    file.pending.erase(service_key);
    if (service_key == LOCAL_FILE_SERVICE_KEY) {
        file.current.erase(TRASH_SERVICE_KEY);
        file.pending.erase(COMBINED_LOCAL_FILE_SERVICE_KEY);
        if (!file.IsLocal()) {
            file.inbox = true;
            file.current[COMBINED_LOCAL_FILE_SERVICE_KEY] = timestamp;
            file.deleted.erase(COMBINED_LOCAL_FILE_SERVICE_KEY);
        }
    }
    file.current[service_key] = timestamp;
}

void Delete(LocationsManager& file, const ServiceKey& service_key) {
    bool was_current = file.current.erase(service_key) > 0;
    file.deleted.insert(service_key);
    file.petitioned.erase(service_key);
    if (service_key == LOCAL_FILE_SERVICE_KEY) {
        if (was_current && !file.current.contains(LOCAL_UPDATE_SERVICE_KEY)) file.current[TRASH_SERVICE_KEY] = GetNow();
    } else if (service_key == TRASH_SERVICE_KEY || service_key == COMBINED_LOCAL_FILE_SERVICE_KEY) {
        // Its bytes go.
        file.inbox = false;
        for (const ServiceKey& local : {LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY, COMBINED_LOCAL_FILE_SERVICE_KEY}) {
            file.current.erase(local);
        }
        file.deleted.insert(COMBINED_LOCAL_FILE_SERVICE_KEY);
    }
}

void Undelete(LocationsManager& file) {
    if (!file.IsLocal()) return;
    file.current.erase(TRASH_SERVICE_KEY);
    file.deleted.erase(LOCAL_FILE_SERVICE_KEY);
    file.current[LOCAL_FILE_SERVICE_KEY] = file.GetTimestamp(COMBINED_LOCAL_FILE_SERVICE_KEY);
}

void ProcessFiles(LocationsManager& file, const ServiceKey& service_key, const ContentUpdate& update) {
    switch (update.GetAction()) {
        case CONTENT_UPDATE_ARCHIVE:
            file.inbox = false;
            break;
        case CONTENT_UPDATE_INBOX:
            file.inbox = file.IsLocal();
            break;
        case CONTENT_UPDATE_ADD: {
            const auto* row = std::get_if<FileRow>(&update.GetRow());
            Add(file, service_key, row && row->timestamp ? *row->timestamp : GetNow());
            break;
        }
        case CONTENT_UPDATE_DELETE:
            Delete(file, service_key);
            break;
        case CONTENT_UPDATE_UNDELETE:
            Undelete(file);
            break;
        case CONTENT_UPDATE_PEND:
            if (!file.current.contains(service_key)) file.pending.insert(service_key);
            break;
        case CONTENT_UPDATE_PETITION:
            if (!file.deleted.contains(service_key)) file.petitioned.insert(service_key);
            break;
        case CONTENT_UPDATE_RESCIND_PEND:
            file.pending.erase(service_key);
            break;
        case CONTENT_UPDATE_RESCIND_PETITION:
            file.petitioned.erase(service_key);
            break;
        default:
            break;
    }
}

void ProcessURLs(LocationsManager& file, const ContentUpdate& update) {
    const auto* row = std::get_if<URLsRow>(&update.GetRow());
    if (!row) return;
    if (update.GetAction() == CONTENT_UPDATE_ADD) file.urls.insert(row->urls.begin(), row->urls.end());
    if (update.GetAction() == CONTENT_UPDATE_DELETE) {
        for (const std::string& url : row->urls) file.urls.erase(url);
    }
}

template <class Change>
LocationsManager::Ptr Changed(const LocationsManager::Ptr& locations, const Change& change) {
    auto changed = std::make_shared<LocationsManager>(*locations);
    change(*changed);
    return *changed == *locations ? locations : changed;
}

}  // namespace

bool LocationsManager::IsLocal() const {
    return current.contains(COMBINED_LOCAL_FILE_SERVICE_KEY);
}

bool LocationsManager::IsTrashed() const {
    return current.contains(TRASH_SERVICE_KEY);
}

bool LocationsManager::IsDownloading() const {
    return pending.contains(COMBINED_LOCAL_FILE_SERVICE_KEY);
}

std::optional<int64_t> LocationsManager::GetTimestamp(const ServiceKey& service_key) const {
    auto found = current.find(service_key);
    return found == current.end() ? std::nullopt : found->second;
}

std::set<ServiceKey> LocationsManager::GetCurrentRemote() const {
    std::set<ServiceKey> service_keys;
    for (const auto& [service_key, timestamp] : current) service_keys.insert(service_key);
    return WithoutLocal(std::move(service_keys));
}

std::set<ServiceKey> LocationsManager::GetDeletedRemote() const {
    return WithoutLocal(deleted);
}

std::set<ServiceKey> LocationsManager::GetPendingRemote() const {
    return WithoutLocal(pending);
}

std::set<ServiceKey> LocationsManager::GetPetitionedRemote() const {
    return WithoutLocal(petitioned);
}

std::vector<std::string> LocationsManager::GetRemoteLocationStrings(const KnownServices& services) const {
    std::vector<std::string> lines;
    for (const KnownService& service : services.GetKnownServices({FILE_REPOSITORY, IPFS})) {
        if (pending.contains(service.key)) {
            lines.push_back(service.name + " (+)");
        } else if (current.contains(service.key)) {
            lines.push_back(service.name + (petitioned.contains(service.key) ? " (-)" : ""));
        }
    }
    return lines;
}

LocationsManager::Ptr LocationsManager::ProcessContentUpdate(const Ptr& locations, const ServiceKey& service_key,
                                                             const ContentUpdate& update) {
    return Changed(locations, [&](LocationsManager& file) {
        if (update.GetDataType() == CONTENT_TYPE_FILES) ProcessFiles(file, service_key, update);
        if (update.GetDataType() == CONTENT_TYPE_URLS) ProcessURLs(file, update);
    });
}

LocationsManager::Ptr LocationsManager::DeletePending(const Ptr& locations, const ServiceKey& service_key) {
    return Changed(locations, [&](LocationsManager& file) {
        file.pending.erase(service_key);
        file.petitioned.erase(service_key);
    });
}

LocationsManager::Ptr LocationsManager::ResetService(const Ptr& locations, const ServiceKey& service_key) {
    return Changed(locations, [&](LocationsManager& file) {
        file.current.erase(service_key);
        file.deleted.erase(service_key);
        file.pending.erase(service_key);
        file.petitioned.erase(service_key);
    });
}

}  // namespace tarvel::client

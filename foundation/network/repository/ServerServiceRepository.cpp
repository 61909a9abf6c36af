#include "foundation/network/repository/ServerServiceRepository.h"

#include <algorithm>

#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Constants.h"

namespace tarvel::server {

ServerServiceRepository::ServerServiceRepository(ServiceKey service_key, ServiceType service_type, std::string name,
                                                 int port, const SerialisableDictionary& dictionary)
    : ServerServiceRestricted(std::move(service_key), service_type, std::move(name), port, dictionary),
      metadata_(dictionary.Get<repository::Metadata>("metadata")),
      upload_lock_(std::make_shared<SharedMutex>()) {}

std::shared_ptr<repository::Metadata> ServerServiceRepository::GetMetadataSlice(int64_t from_update_index) const {
    return metadata_->GetSlice(from_update_index);
}

bool ServerServiceRepository::HasUpdateHash(const Hash& update_hash) const {
    return metadata_->HasUpdateHash(update_hash);
}

void ServerServiceRepository::Sync(const CreateUpdate& create_update) {
    if (!metadata_->UpdateDue()) return;
    HeldFlag::Holder busy(TG::server_busy);
    WriteLock no_uploads(*upload_lock_);
    while (metadata_->UpdateDue()) {
        int64_t begin = metadata_->GetNextUpdateBegin();
        int64_t end = begin + UPDATE_DURATION;
        std::vector<Hash> update_hashes = create_update(GetServiceKey(), begin, end);
        AppendUpdate(*metadata_, std::move(update_hashes), begin, end);
        SetDirty();
    }
}

void ServerServiceRepository::AppendUpdate(repository::Metadata& metadata, std::vector<Hash> update_hashes,
                                           int64_t begin, int64_t end) {
    // A clock that was wrong once may have left periods in the future. They still pass one by one.
    metadata.AppendUpdate(std::move(update_hashes), begin, end, std::min(end, GetNow()) + UPDATE_DURATION + 1);
}

ServerServicePtr ServerServiceRepository::WithSettingsOf(const ServerService& edited) const {
    ServerServicePtr service = ServerServiceRestricted::WithSettingsOf(edited);
    static_cast<ServerServiceRepository&>(*service).upload_lock_ = upload_lock_;
    return service;
}

SerialisableDictionary ServerServiceRepository::GetSerialisableDictionary() const {
    SerialisableDictionary dictionary = ServerServiceRestricted::GetSerialisableDictionary();
    dictionary.Set("metadata", metadata_);
    return dictionary;
}

ServerServiceRepositoryFile::ServerServiceRepositoryFile(ServiceKey service_key, ServiceType service_type,
                                                         std::string name, int port,
                                                         const SerialisableDictionary& dictionary)
    : ServerServiceRepository(std::move(service_key), service_type, std::move(name), port, dictionary),
      log_uploader_ips_(dictionary.Get<bool>("log_uploader_ips")),
      max_storage_(dictionary.Get<std::optional<int64_t>>("max_storage")) {}

SerialisableDictionary ServerServiceRepositoryFile::GetSerialisableDictionary() const {
    SerialisableDictionary dictionary = ServerServiceRepository::GetSerialisableDictionary();
    dictionary.Set("log_uploader_ips", log_uploader_ips_);
    dictionary.Set("max_storage", max_storage_);
    return dictionary;
}

}  // namespace tarvel::server

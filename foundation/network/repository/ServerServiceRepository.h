#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <vector>

#include "foundation/network/repository/Metadata.h"
#include "foundation/network/repository/ServerService.h"

namespace tarvel::server {

// A repository: it gathers what its users upload, and every UPDATE_DURATION seconds freezes the changes of the past
// period into update files.
class ServerServiceRepository : public ServerServiceRestricted {
public:
    // Makes the update files for the changes stamped within a period, and returns their hashes.
    using CreateUpdate = std::function<std::vector<Hash>(const ServiceKey& service_key, int64_t begin, int64_t end)>;

    // Lets an upload be stored in the period that is open: while it lives, that period is not frozen.
    class UploadStamp {
    public:
        explicit UploadStamp(const ServerServiceRepository& repository)
            : lock_(*repository.upload_lock_), timestamp_(repository.metadata_->GetNextUpdateBegin() + 1) {}

        int64_t GetTimestamp() const { return timestamp_; }

    private:
        std::shared_lock<SharedMutex> lock_;
        int64_t timestamp_;
    };

    std::shared_ptr<repository::Metadata> GetMetadata() const { return metadata_; }
    std::shared_ptr<repository::Metadata> GetMetadataSlice(int64_t from_update_index) const;
    bool HasUpdateHash(const Hash& update_hash) const;

    // Freezes every period that is over, and meanwhile refuses all requests to the server. Waits for uploads that have
    // begun. When a period fails, the error leaves; what was frozen before it stands, and the next call goes on there.
    void Sync(const CreateUpdate& create_update);

    // Adds a frozen period to an index, and when the next one is due.
    static void AppendUpdate(repository::Metadata& metadata, std::vector<Hash> update_hashes, int64_t begin,
                             int64_t end);

    ServerServicePtr WithSettingsOf(const ServerService& edited) const override;

protected:
    ServerServiceRepository(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                            const SerialisableDictionary& dictionary);
    SerialisableDictionary GetSerialisableDictionary() const override;

private:
    const std::shared_ptr<repository::Metadata> metadata_;
    std::shared_ptr<SharedMutex> upload_lock_;  // shared by uploads; taken alone while a period is frozen
};

class ServerServiceRepositoryTag : public ServerServiceRepository {
public:
    ServerServiceRepositoryTag(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                               const SerialisableDictionary& dictionary)
        : ServerServiceRepository(std::move(service_key), service_type, std::move(name), port, dictionary) {}
};

class ServerServiceRepositoryFile : public ServerServiceRepository {
public:
    ServerServiceRepositoryFile(ServiceKey service_key, ServiceType service_type, std::string name, int port,
                                const SerialisableDictionary& dictionary);

    bool LogUploaderIPs() const { return log_uploader_ips_; }
    std::optional<int64_t> GetMaxStorage() const { return max_storage_; }  // bytes

protected:
    SerialisableDictionary GetSerialisableDictionary() const override;

private:
    const bool log_uploader_ips_;
    const std::optional<int64_t> max_storage_;
};

}  // namespace tarvel::server

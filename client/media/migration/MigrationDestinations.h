#pragma once

#include <filesystem>
#include <optional>

#include "client/core/services/KnownServices.h"
#include "client/media/migration/MigrationJob.h"
#include "foundation/base/model/ContentUpdate.h"
#include "foundation/files/tag_archives/TarvelTagArchive.h"
#include "foundation/files/tag_archives/TarvelTagPairArchive.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// Applies the action to each row on a tag service.
template <class Row>
class MigrationDestinationTagService : public MigrationDestination<Row> {
public:
    void CleanUp() override;

protected:
    MigrationDestinationTagService(TarvelDB& db, Publisher& publisher, const KnownService& tag_service,
                                   ContentUpdateAction action)
        : MigrationDestination<Row>(tag_service.name),
          action_(action),
          db_(db),
          publisher_(publisher),
          tag_service_key_(tag_service.key) {}

    void WriteUpdates(std::vector<ContentUpdate> updates);

    const ContentUpdateAction action_;

private:
    TarvelDB& db_;
    Publisher& publisher_;
    const ServiceKey tag_service_key_;
};
extern template class MigrationDestinationTagService<MigrationMapping>;
extern template class MigrationDestinationTagService<MigrationPair>;

// The source must give SHA-256 hashes.
class MigrationDestinationTagServiceMappings : public MigrationDestinationTagService<MigrationMapping> {
public:
    MigrationDestinationTagServiceMappings(TarvelDB& db, Publisher& publisher, const KnownService& tag_service,
                                           ContentUpdateAction action)
        : MigrationDestinationTagService(db, publisher, tag_service, action) {}

private:
    void Write(const std::vector<MigrationMapping>& rows) override;
};

class MigrationDestinationTagServicePairs : public MigrationDestinationTagService<MigrationPair> {
public:
    MigrationDestinationTagServicePairs(TarvelDB& db, Publisher& publisher, const KnownService& tag_service,
                                        ContentUpdateAction action, ContentType content_type)
        : MigrationDestinationTagService(db, publisher, tag_service, action), content_type_(content_type) {}

private:
    void Write(const std::vector<MigrationPair>& rows) override;

    const ContentType content_type_;
};

// Both add to an archive, which they create if it is missing. Prepare refuses one that holds another type.
class MigrationDestinationTTA : public MigrationDestination<MigrationMapping> {
public:
    MigrationDestinationTTA(std::filesystem::path path, HashType hash_type);
    void Prepare() override;
    void CleanUp() override;

private:
    void Write(const std::vector<MigrationMapping>& rows) override;

    const std::filesystem::path path_;
    const HashType hash_type_;
    std::optional<TarvelTagArchive> archive_;
    std::optional<int64_t> started_;  // the big job
};

class MigrationDestinationTTPA : public MigrationDestination<MigrationPair> {
public:
    MigrationDestinationTTPA(std::filesystem::path path, ContentType content_type);
    void Prepare() override;
    void CleanUp() override;

private:
    void Write(const std::vector<MigrationPair>& rows) override { archive_->AddPairs(rows); }

    const std::filesystem::path path_;
    const TagPairType pair_type_;
    std::optional<TarvelTagPairArchive> archive_;
    std::optional<int64_t> started_;  // the big job
};

// Collects the rows in memory.
template <class Row>
class MigrationDestinationList : public MigrationDestination<Row> {
public:
    MigrationDestinationList() : MigrationDestination<Row>("simple list destination") {}
    const std::vector<Row>& GetDataReceived() const { return rows_; }

private:
    void Write(const std::vector<Row>& rows) override { rows_.insert(rows_.end(), rows.begin(), rows.end()); }

    std::vector<Row> rows_;
};
using MigrationDestinationListMappings = MigrationDestinationList<MigrationMapping>;
using MigrationDestinationListPairs = MigrationDestinationList<MigrationPair>;

}  // namespace tarvel::client

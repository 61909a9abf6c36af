#pragma once

#include <filesystem>
#include <optional>

#include "client/core/services/KnownServices.h"
#include "client/media/migration/MigrationJob.h"
#include "foundation/files/tag_archives/TarvelTagArchive.h"
#include "foundation/files/tag_archives/TarvelTagPairArchive.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

class MigrationSourceTagServiceMappings : public MigrationSource<MigrationMapping> {
public:
    MigrationSourceTagServiceMappings(TarvelDB& db, const KnownService& tag_service, MigrationMappingsFilter filter,
                                      std::set<ContentStatus> statuses);
    void Prepare() override;
    void CleanUp() override;

private:
    MigrationBatch<MigrationMapping> ReadBatch() override;

    TarvelDB& db_;
    const std::string job_name_;
    const ServiceKey tag_service_key_;
    MigrationMappingsFilter filter_;
    const std::set<ContentStatus> statuses_;
};

class MigrationSourceTagServicePairs : public MigrationSource<MigrationPair> {
public:
    MigrationSourceTagServicePairs(TarvelDB& db, const KnownService& tag_service, ContentType content_type,
                                   const TagFilter& left, const TagFilter& right, std::set<ContentStatus> statuses);
    void Prepare() override;
    void CleanUp() override;

private:
    MigrationBatch<MigrationPair> ReadBatch() override;

    TarvelDB& db_;
    const std::string job_name_;
    const ServiceKey tag_service_key_;
    const ContentType content_type_;
    const TagFilter left_, right_;
    const std::set<ContentStatus> statuses_;
};

// A tag archive. Its hashes are converted to the filter's type as far as the database knows the files.
class MigrationSourceTTA : public MigrationSource<MigrationMapping> {
public:
    MigrationSourceTTA(TarvelDB& db, std::filesystem::path path, MigrationMappingsFilter filter);
    void Prepare() override;
    void CleanUp() override;

private:
    using Rows = std::vector<MigrationMapping>;

    MigrationBatch<MigrationMapping> ReadBatch() override;
    void ConvertHashes(Rows& rows, const std::string& from, const std::string& to);
    void RestrictFiles(Rows& rows);  // of SHA-256 hashes

    TarvelDB& db_;
    const std::filesystem::path path_;
    const MigrationMappingsFilter filter_;
    std::optional<TarvelTagArchive> archive_;
    std::optional<ArchiveRows<MigrationMapping>> rows_;
    std::string source_hash_type_;
};

// A tag pair archive.
class MigrationSourceTTPA : public MigrationSource<MigrationPair> {
public:
    MigrationSourceTTPA(std::filesystem::path path, const TagFilter& left, const TagFilter& right);
    void Prepare() override;
    void CleanUp() override;

private:
    MigrationBatch<MigrationPair> ReadBatch() override;

    const std::filesystem::path path_;
    const TagFilter left_, right_;
    std::optional<TarvelTagPairArchive> archive_;
    std::optional<ArchiveRows<MigrationPair>> rows_;
};

// Rows that are in memory already.
template <class Row>
class MigrationSourceList : public MigrationSource<Row> {
public:
    explicit MigrationSourceList(std::vector<Row> rows)
        : MigrationSource<Row>("simple list source"), rows_(std::move(rows)) {}

private:
    MigrationBatch<Row> ReadBatch() override {
        const size_t first = std::exchange(next_, std::min(next_ + 5, rows_.size()));
        return {{rows_.begin() + first, rows_.begin() + next_}, next_ == rows_.size()};
    }

    const std::vector<Row> rows_;
    size_t next_ = 0;
};

}  // namespace tarvel::client

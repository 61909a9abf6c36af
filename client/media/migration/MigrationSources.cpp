#include "client/media/migration/MigrationSources.h"

#include <fmt/format.h>

#include "client/media/db_actions/FileActions.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

std::string MakeJobName() {
    return "migrate_" + GenerateKey().ToHex().substr(0, 32);
}

// Opening an archive would create a missing one.
std::string RequireFile(const std::filesystem::path& path) {
    if (!std::filesystem::exists(path))
        throw FileMissingException(fmt::format("There is no archive at \"{}\"!", path.string()));
    return path;
}

}  // namespace

// ---- tag services

MigrationSourceTagServiceMappings::MigrationSourceTagServiceMappings(TarvelDB& db, const KnownService& tag_service,
                                                                     MigrationMappingsFilter filter,
                                                                     std::set<ContentStatus> statuses)
    : MigrationSource(tag_service.name),
      db_(db),
      job_name_(MakeJobName()),
      tag_service_key_(tag_service.key),
      filter_(std::move(filter)),
      statuses_(std::move(statuses)) {}

void MigrationSourceTagServiceMappings::Prepare() {
    db_.WriteSynchronous(action::migration_start_mappings_job, job_name_, tag_service_key_, filter_, statuses_);
    filter_.hashes.reset();  // the work list has them now
}

MigrationBatch<MigrationMapping> MigrationSourceTagServiceMappings::ReadBatch() {
    return db_.Read(action::migration_get_mappings, job_name_, tag_service_key_, filter_, statuses_);
}

void MigrationSourceTagServiceMappings::CleanUp() {
    db_.WriteSynchronous(action::migration_clear_job, job_name_);
}

MigrationSourceTagServicePairs::MigrationSourceTagServicePairs(TarvelDB& db, const KnownService& tag_service,
                                                               ContentType content_type, const TagFilter& left,
                                                               const TagFilter& right, std::set<ContentStatus> statuses)
    : MigrationSource(tag_service.name),
      db_(db),
      job_name_(MakeJobName()),
      tag_service_key_(tag_service.key),
      content_type_(content_type),
      left_(left),
      right_(right),
      statuses_(std::move(statuses)) {}

void MigrationSourceTagServicePairs::Prepare() {
    db_.WriteSynchronous(action::migration_start_pairs_job, job_name_, tag_service_key_, content_type_, statuses_);
}

MigrationBatch<MigrationPair> MigrationSourceTagServicePairs::ReadBatch() {
    return db_.Read(action::migration_get_pairs, job_name_, left_, right_);
}

void MigrationSourceTagServicePairs::CleanUp() {
    db_.WriteSynchronous(action::migration_clear_job, job_name_);
}

// ---- archives

MigrationSourceTTA::MigrationSourceTTA(TarvelDB& db, std::filesystem::path path, MigrationMappingsFilter filter)
    : MigrationSource(path.filename()), db_(db), path_(std::move(path)), filter_(std::move(filter)) {}

void MigrationSourceTTA::Prepare() {
    archive_.emplace(RequireFile(path_));
    source_hash_type_ = hash_type_to_str_lookup[archive_->GetHashType()];
    archive_->BeginBigJob();
    rows_ = archive_->IterateMappings();
}

MigrationBatch<MigrationMapping> MigrationSourceTTA::ReadBatch() {
    Rows rows = rows_->Pull(MIGRATION_BATCH_SIZE);
    if (rows.empty()) return {{}, true};
    if (!filter_.tag_filter.AllowsEverything()) {
        for (auto& [hash, tags] : rows) tags = filter_.tag_filter.Filter(tags);
    }
    std::erase_if(rows, [](const auto& row) { return row.second.empty(); });
    if (filter_.hashes || filter_.file_service_key != COMBINED_FILE_SERVICE_KEY) {
        ConvertHashes(rows, source_hash_type_, "sha256");
        RestrictFiles(rows);
        ConvertHashes(rows, "sha256", filter_.hash_type);
    } else {
        ConvertHashes(rows, source_hash_type_, filter_.hash_type);
    }
    return {std::move(rows), false};
}

void MigrationSourceTTA::ConvertHashes(Rows& rows, const std::string& from, const std::string& to) {
    if (from == to) return;
    // One hash at a time, since the answer leaves out unknown files without saying which.
    for (auto& [hash, tags] : rows) {
        const auto converted = db_.Read(action::file_hashes, {hash}, from, to);
        hash = converted.empty() ? Hash() : converted.front();
    }
    std::erase_if(rows, [](const auto& row) { return row.first.empty(); });
}

void MigrationSourceTTA::RestrictFiles(Rows& rows) {
    if (filter_.hashes) std::erase_if(rows, [&](const auto& row) { return !filter_.hashes->contains(row.first); });
    if (filter_.file_service_key == COMBINED_FILE_SERVICE_KEY) return;
    std::vector<Hash> hashes;
    for (const auto& [hash, tags] : rows) hashes.push_back(hash);
    hashes = db_.Read(action::filter_hashes, hashes, filter_.file_service_key);
    const std::set<Hash> current(hashes.begin(), hashes.end());
    std::erase_if(rows, [&](const auto& row) { return !current.contains(row.first); });
}

void MigrationSourceTTA::CleanUp() {
    if (std::exchange(rows_, std::nullopt)) archive_->CommitBigJob();
    archive_.reset();
}

MigrationSourceTTPA::MigrationSourceTTPA(std::filesystem::path path, const TagFilter& left, const TagFilter& right)
    : MigrationSource(path.filename()), path_(std::move(path)), left_(left), right_(right) {}

void MigrationSourceTTPA::Prepare() {
    archive_.emplace(RequireFile(path_));
    archive_->BeginBigJob();
    rows_ = archive_->IteratePairs();
}

MigrationBatch<MigrationPair> MigrationSourceTTPA::ReadBatch() {
    auto pairs = rows_->Pull(MIGRATION_BATCH_SIZE);
    if (pairs.empty()) return {{}, true};
    std::erase_if(pairs, [this](const auto& pair) { return !left_.TagOK(pair.first) || !right_.TagOK(pair.second); });
    return {std::move(pairs), false};
}

void MigrationSourceTTPA::CleanUp() {
    if (std::exchange(rows_, std::nullopt)) archive_->CommitBigJob();
    archive_.reset();
}

}  // namespace tarvel::client

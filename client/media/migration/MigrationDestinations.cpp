#include "client/media/migration/MigrationDestinations.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/Clock.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/Tags.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

std::optional<std::string> GetReason(bool is_needed) {
    return is_needed ? std::optional<std::string>("Mass Migration Job") : std::nullopt;
}

template <class Archive>
void CloseArchive(std::optional<Archive>& archive, std::optional<int64_t> started) {
    constexpr int64_t LONG_JOB = 120;  // seconds
    ScopeExit close([&] { archive.reset(); });
    if (!archive || !started) return;
    archive->CommitBigJob();
    if (TimeHasPassed(*started + LONG_JOB)) archive->Optimise();
}

}  // namespace

// ---- tag services

template <class Row>
void MigrationDestinationTagService<Row>::WriteUpdates(std::vector<ContentUpdate> updates) {
    ServiceKeysToContentUpdates by_service;
    by_service[tag_service_key_] = std::move(updates);
    WriteContentUpdatesSynchronous(db_, std::move(by_service));
}

template <class Row>
void MigrationDestinationTagService<Row>::CleanUp() {
    publisher_.pub(topic::notify_new_force_refresh_tags_gui);
}

template class MigrationDestinationTagService<MigrationMapping>;
template class MigrationDestinationTagService<MigrationPair>;

// Other programs write archives too, so their tags are cleaned and their hashes checked here.
void MigrationDestinationTagServiceMappings::Write(const std::vector<MigrationMapping>& rows) {
    std::map<std::string, Hashes> tags_to_hashes;
    for (const auto& [hash, tags] : rows) {
        if (hash.size() != SHA256_SIZE) continue;
        for (const std::string& tag : CleanTags(tags)) tags_to_hashes[tag].insert(hash);
    }
    std::vector<ContentUpdate> updates;
    for (auto& [tag, hashes] : tags_to_hashes) {
        updates.emplace_back(CONTENT_TYPE_MAPPINGS, action_, MappingRow{tag, std::move(hashes)},
                             GetReason(action_ == CONTENT_UPDATE_PETITION));
    }
    WriteUpdates(std::move(updates));
}

void MigrationDestinationTagServicePairs::Write(const std::vector<MigrationPair>& rows) {
    std::vector<ContentUpdate> updates;
    for (const auto& [left, right] : rows) {
        const auto first = CleanTags(std::set{left}), second = CleanTags(std::set{right});
        if (first.empty() || second.empty()) continue;
        updates.emplace_back(content_type_, action_, TagPairRow{*first.begin(), *second.begin()},
                             GetReason(action_ == CONTENT_UPDATE_PEND || action_ == CONTENT_UPDATE_PETITION));
    }
    WriteUpdates(std::move(updates));
}

// ---- archives

MigrationDestinationTTA::MigrationDestinationTTA(std::filesystem::path path, HashType hash_type)
    : MigrationDestination(path.filename()), path_(std::move(path)), hash_type_(hash_type) {}

void MigrationDestinationTTA::Prepare() {
    archive_.emplace(path_);
    if (!archive_->IterateHashes().Pull(1).empty() && archive_->GetHashType() != hash_type_) {
        throw TarvelException(fmt::format("The archive \"{}\" holds hashes of another type!", path_.string()));
    }
    archive_->SetHashType(hash_type_);
    archive_->BeginBigJob();
    started_ = GetNow();
}

void MigrationDestinationTTA::Write(const std::vector<MigrationMapping>& rows) {
    for (const auto& [hash, tags] : rows) archive_->AddMappings(hash, tags);
}

void MigrationDestinationTTA::CleanUp() {
    CloseArchive(archive_, started_);
}

MigrationDestinationTTPA::MigrationDestinationTTPA(std::filesystem::path path, ContentType content_type)
    : MigrationDestination(path.filename()),
      path_(std::move(path)),
      pair_type_(content_type == CONTENT_TYPE_TAG_PARENTS ? TAG_PAIR_TYPE_PARENTS : TAG_PAIR_TYPE_SIBLINGS) {}

void MigrationDestinationTTPA::Prepare() {
    archive_.emplace(path_);
    if (!archive_->IteratePairs().Pull(1).empty() && archive_->GetPairType().value_or(pair_type_) != pair_type_) {
        throw TarvelException(fmt::format("The archive \"{}\" holds pairs of the other type!", path_.string()));
    }
    archive_->SetPairType(pair_type_);
    archive_->BeginBigJob();
    started_ = GetNow();
}

void MigrationDestinationTTPA::CleanUp() {
    CloseArchive(archive_, started_);
}

}  // namespace tarvel::client

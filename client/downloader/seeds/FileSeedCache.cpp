#include "client/downloader/seeds/FileSeedCache.h"

#include <unordered_set>

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/base/text/UndecodableBytes.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

// Versions 1 to 7 stored pairs of a path or URL and a map.
JsonValue ConvertOldPairsToSeeds(const JsonValue& pairs) {
    FileSeeds seeds;
    for (const JsonValue& pair : AsList(pairs)) {
        std::string data = RestoreUndecodableBytes(AsText(At(pair, 0)));
        const JsonValue& info = At(pair, 1);
        const JsonValue* source_time = AsMap(info).if_contains("source_timestamp");  // since version 6
        const JsonValue& note = At(info, "note");                                    // any value in version 1
        seeds.push_back(std::make_shared<FileSeed>(FileSeed::Summary{
            .file_seed_type = data.starts_with("http") ? FILE_SEED_TYPE_URL : FILE_SEED_TYPE_HDD,
            .file_seed_data = data,
            .created = FromJson<int64_t>(At(info, "added_timestamp")),
            .modified = FromJson<int64_t>(At(info, "last_modified_timestamp")),
            .source_time = source_time ? FromJson<std::optional<int64_t>>(*source_time) : std::nullopt,
            .status = FromJson<ImportStatus>(At(info, "status")),
            .note = note.is_string() ? FromJson<std::string>(note) : DumpJson(note)}));
    }
    return SeedQueue<FileSeed>::ToTuple(seeds);
}

}  // namespace

FileSeedCacheStatus GenerateStatusesToCountsStatus(StatusesToCounts counts) {
    int64_t total = 0;
    for (const auto& [status, count] : counts) total += count;
    const int64_t num_new = counts[STATUS_SUCCESSFUL_AND_NEW];
    const int64_t num_redundant = counts[STATUS_SUCCESSFUL_BUT_REDUNDANT];
    const int64_t processed = total - counts[STATUS_UNKNOWN];
    const ClientOptions& options = GetImportOptions();

    std::vector<std::string> parts;
    if (num_new + num_redundant > 0) {
        std::string& text = parts.emplace_back(fmt::format("{} successful", ToHumanInt(num_new + num_redundant)));
        if (num_redundant > 0) {
            text += fmt::format(" ({} already in db)", num_new > 0 ? ToHumanInt(num_redundant) : "all");
        }
    }
    std::string letters;
    auto add = [&](ImportStatus status, const char* word, const char* letter) {
        if (counts[status] == 0) return;
        parts.push_back(fmt::format("{} {}", ToHumanInt(counts[status]), word));
        if (letter) letters += ToHumanInt(counts[status]) + letter;
    };
    add(STATUS_VETOED, "ignored", "Ig");
    add(STATUS_DELETED, "previously deleted",
        options.GetBoolean("show_deleted_on_file_seed_short_summary") ? "D" : nullptr);
    add(STATUS_ERROR, "failed", "F");
    add(STATUS_SKIPPED, "skipped", "S");

    std::string simple;
    if (total > 0) simple = processed < total ? ConvertValueRangeToPrettyString(processed, total) : ToHumanInt(total);
    if (num_new > 0 && options.GetBoolean("show_new_on_file_seed_short_summary")) {
        simple += fmt::format(" - {}N", ToHumanInt(num_new));
    }
    if (!letters.empty()) simple += fmt::format(" - {}", letters);
    return {JoinTexts(parts, ", "), simple, {processed, total}};
}

FileSeedCacheStatus GenerateFileSeedCacheStatus(const FileSeedCache& cache) {
    return GenerateStatusesToCountsStatus(cache.GetStatusesToCounts());
}

FileSeedCacheStatus GenerateFileSeedCachesStatus(const std::vector<FileSeedCachePtr>& caches) {
    StatusesToCounts counts;
    for (const FileSeedCachePtr& cache : caches) {
        for (const auto& [status, count] : cache->GetStatusesToCounts()) counts[status] += count;
    }
    return GenerateStatusesToCountsStatus(std::move(counts));
}

FileSeedCache::FileSeedCache()
    : seeds_(topic::file_seed_cache_file_seeds_updated, COMPACT_NUMBER, &FileSeed::GetSourceTimestamp) {}

int64_t FileSeedCache::AddFileSeeds(const FileSeeds& seeds) {
    return InsertFileSeeds(SIZE_MAX, seeds);
}

int64_t FileSeedCache::InsertFileSeeds(size_t index, const FileSeeds& seeds) {
    Lock insertion(insert_lock_);
    FileSeeds new_seeds, repeated;
    std::unordered_set<std::string> new_identities;
    for (const FileSeedPtr& seed : seeds) {
        CheckIfThreadShuttingDown();
        try {
            const std::vector<std::string> identities = seed->GetSearchIdentities();
            auto is_new_too = [&](const std::string& identity) { return new_identities.contains(identity); };
            if (std::ranges::any_of(identities, is_new_too)) continue;
            if (const FileSeedPtr known = seeds_.FindAnyOf(identities)) {
                if (known->TakeFixedTagsOf(*seed)) repeated.push_back(known);
                continue;
            }
            seed->Normalise();
        } catch (const ParseException&) {
            continue;  // such as a "mailto:" link
        }
        new_identities.insert(seed->GetIdentity());
        new_seeds.push_back(seed);
    }
    seeds_.Refresh(repeated);
    return std::ssize(seeds_.Insert(index, new_seeds));
}

int64_t FileSeedCache::InsertFileSeedsAfter(const FileSeed& seed, const FileSeeds& seeds) {
    const std::optional<size_t> index = seeds_.FindIndex(seed);
    return InsertFileSeeds(index ? *index + 1 : SIZE_MAX, seeds);
}

size_t FileSeedCache::GetFileSeedIndex(const FileSeed& seed) const {
    if (auto index = seeds_.FindIndex(seed)) return *index;
    throw DataMissing("That item is not in the import queue!");
}

FileSeedPtr FileSeedCache::FindFileSeed(const FileSeed& seed) const {
    if (FileSeedPtr equal = FindEqualFileSeed(seed)) return equal;
    try {
        return seeds_.FindAnyOf(seed.GetSearchIdentities());
    } catch (const ParseException&) {
        return nullptr;
    }
}

std::vector<Hash> FileSeedCache::GetHashes() const {
    std::vector<Hash> hashes;
    for (const FileSeedPtr& seed : GetFileSeeds()) {
        if (auto hash = seed->GetHash()) hashes.push_back(std::move(*hash));
    }
    return hashes;
}

std::vector<Hash> FileSeedCache::GetPresentedHashes(const FileImportOptions& options) const {
    const FileSeeds seeds = GetFileSeeds();
    const std::vector<Hash> in_inbox = GetImportContext().db.Read(action::in_inbox, GetHashes());
    const std::unordered_set<Hash> inbox(in_inbox.begin(), in_inbox.end());
    std::vector<Hash> hashes;
    for (const FileSeedPtr& seed : seeds) {
        auto hash = seed->GetHash();
        if (hash && seed->ShouldPresent(options, inbox.contains(*hash))) hashes.push_back(std::move(*hash));
    }
    return hashes;
}

std::optional<int64_t> FileSeedCache::GetEarliestSourceTime() const {
    std::optional<int64_t> earliest;
    for (const FileSeedPtr& seed : GetFileSeeds()) {
        earliest = std::min(earliest.value_or(INT64_MAX), seed->GetSourceTimestamp());
    }
    return earliest;
}

int64_t FileSeedCache::GetLatestSourceTime() const {
    int64_t latest = 0;
    for (const FileSeedPtr& seed : GetFileSeeds()) latest = std::max(latest, seed->GetSourceTimestamp());
    return latest;
}

int64_t FileSeedCache::GetLatestAddedTime() const {
    const int64_t now = GetNow();
    int64_t latest = 0;
    for (const FileSeedPtr& seed : GetFileSeeds()) {
        if (const int64_t created = seed->GetCreated(); created <= now) latest = std::max(latest, created);
    }
    return latest;
}

int64_t FileSeedCache::GetNumNewFilesSince(int64_t since) const {
    return std::ranges::count_if(GetFileSeeds(), [&](const auto& seed) { return seed->GetSourceTimestamp() >= since; });
}

FileSeedCacheStatus FileSeedCache::GetStatus() const {
    return GenerateFileSeedCacheStatus(*this);
}

JsonMap FileSeedCache::GetAPIInfoDict(bool simple) const {
    const FileSeedCacheStatus status = GetStatus();
    JsonMap info;
    info["status"] = ToJson(status.status);
    info["simple_status"] = ToJson(status.simple_status);
    info["total_processed"] = status.value_range.first;
    info["total_to_process"] = status.value_range.second;
    if (!simple) {
        JsonList& items = info["import_items"].emplace_array();
        for (const FileSeedPtr& seed : GetFileSeeds()) items.push_back(seed->GetAPIInfoDict(simple));
    }
    return info;
}

JsonValue FileSeedCache::GetSerialisableInfo() const {
    return SeedQueue<FileSeed>::ToTuple(GetFileSeeds());
}

void FileSeedCache::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    seeds_.Load(info);
}

// The steps up to version 7 only filled in fields, or rewrote the URLs of sites that have no definitions here.
std::pair<int, JsonValue> FileSeedCache::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version < 1) return SerialisableBase::UpdateSerialisableInfo(version, {});
    return {8, ConvertOldPairsToSeeds(old_info)};
}

}  // namespace tarvel::client

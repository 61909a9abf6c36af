#include "client/downloader/importers/ChangedSources.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_map>

#include "client/downloader/importers/SourceFiles.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Collections.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

constexpr int64_t TIME_STEP = 2;  // seconds; that of FAT drives
constexpr size_t SEEDS_PER_QUERY = 1000;

int64_t ToSeconds(int64_t nanoseconds) {
    return nanoseconds / 1'000'000'000;
}

}  // namespace

void ChangedSources::StoreStamp(FileSeed& seed, const std::optional<FileStamp>& stamp) {
    if (!stamp) return seed.SetSourceTime(std::nullopt);
    const int64_t time = ToSeconds(stamp->modified);
    seed.SetSourceTime(std::abs(GetNow() - time) <= TIME_STEP ? std::nullopt : std::optional(time));
    seed.SetSourceSize(stamp->size);
}

void ChangedSources::Look(const FileSeedPtr& seed) {
    const FileSeed::Summary summary = seed->GetSummary();
    if (summary.status == STATUS_UNKNOWN) return;
    const std::optional<FileStamp> stamp = StampSourceFile(summary.file_seed_data);
    const bool was_missing = summary.status == STATUS_VETOED && summary.note == MISSING_SOURCE;
    const bool may_work_now = was_missing || seed->HadFault();
    if (!stamp) return;
    const bool has_its_time = summary.source_time == ToSeconds(stamp->modified);
    const std::optional<bool> has_its_size = seed->HasSourceSize(stamp->size);
    if (has_its_time && has_its_size == true && !may_work_now) return;

    // Another attempt at a refused file does no harm, and one that was moved here may bring an old time with it.
    const bool is_refused = summary.status == STATUS_ERROR || summary.status == STATUS_VETOED;
    const int64_t latest = ToSeconds(is_refused ? std::max(stamp->modified, stamp->changed) : stamp->modified);
    const bool is_known_to_differ = summary.source_time && (!has_its_time || has_its_size);
    const bool is_suspect = may_work_now || is_known_to_differ || latest + TIME_STEP >= summary.modified;
    if (!is_refused && seed->HasHash()) {
        (is_suspect ? suspects_ : without_stamp_).push_back({seed, *stamp});
    } else if (!is_suspect) {
        StoreStamp(*seed, stamp);
    } else if (summary.status != STATUS_SKIPPED) {  // without a hash, this may still be what the user skipped
        changed_.push_back(seed);
    }
}

void ChangedSources::CompareSizes(const std::function<bool()>& is_cancelled) {
    for (const auto& chunk : SplitListIntoChunks(without_stamp_, SEEDS_PER_QUERY)) {
        if (is_cancelled()) return;
        std::vector<Hash> hashes;
        for (const Suspect& file : chunk) hashes.push_back(*file.seed->GetHash());
        std::unordered_map<Hash, int64_t> sizes;
        for (const auto& media : GetImportContext().db.Read(action::media_results, hashes, false)) {
            if (const auto size = media->GetSize()) sizes[media->GetHash()] = *size;
        }
        for (size_t i = 0; i < hashes.size(); ++i) {
            const auto size = sizes.find(hashes[i]);
            if (size != sizes.end() && size->second != chunk[i].stamp.size) {
                suspects_.push_back(chunk[i]);
            } else {
                StoreStamp(*chunk[i].seed, chunk[i].stamp);
            }
        }
    }
}

FileSeeds ChangedSources::Find(const std::function<void(size_t, size_t)>& progress,
                               const std::function<bool()>& is_cancelled) {
    CompareSizes(is_cancelled);
    for (size_t i = 0; i < suspects_.size() && !is_cancelled(); ++i) {
        progress(i + 1, suspects_.size());
        const auto& [seed, stamp] = suspects_[i];
        const std::string path = seed->GetData();
        LogErrors([&] {
            if (!PathIsFreeToImport(path)) return;
            if (!SourceHasHash(path, *seed->GetHash()) && !SourceHasSameContent(*seed)) {
                changed_.push_back(seed);
            } else if (StampSourceFile(path) == stamp) {
                StoreStamp(*seed, stamp);
            }
        });
    }
    return std::move(changed_);
}

}  // namespace tarvel::client

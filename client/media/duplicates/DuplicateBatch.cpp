#include "client/media/duplicates/DuplicateBatch.h"

#include <algorithm>

#include <fmt/format.h>

namespace tarvel::client {

namespace {

std::string GetDeletionReason(DuplicateType type, bool delete_first, bool delete_second) {
    const bool ranks = type == DUPLICATE_BETTER || type == DUPLICATE_WORSE;
    return fmt::format("Deleted in Duplicate Filter ({}{}{}).",
                       ranks ? "better/worse" : duplicate_type_string_lookup[type],
                       ranks && delete_second && !delete_first ? ", worse file deleted" : "",
                       delete_first && delete_second ? ", both files deleted" : "");
}

}  // namespace

bool DuplicateBatch::IsGood(const FilePair& pair, const CanShow& can_show) const {
    const auto is_good = [&](const MediaResult& file) {
        return !due_to_be_deleted_.contains(file.GetHash()) && !deleted_at_once_.contains(file.GetHash()) &&
               can_show(file);
    };
    return is_good(*pair.first) && is_good(*pair.second);
}

bool DuplicateBatch::Advance(const CanShow& can_show) {
    current_.reset();
    while (!unprocessed_.empty() && !current_) {
        FilePair pair = std::move(unprocessed_.back());
        unprocessed_.pop_back();
        if (IsGood(pair, can_show)) {
            current_ = std::move(pair);
        } else {
            records_.push_back({.pair = std::move(pair), .skipped_automatically = true});
        }
    }
    return current_.has_value();
}

std::vector<FilePair> DuplicateBatch::GetNextPairs(size_t max_number, const CanShow& can_show) const {
    std::vector<FilePair> pairs;
    for (auto pair = unprocessed_.rbegin(); pair != unprocessed_.rend() && pairs.size() < max_number; ++pair) {
        if (IsGood(*pair, can_show)) pairs.push_back(*pair);
    }
    return pairs;
}

ServiceKeysToContentUpdates DuplicateBatch::GetUpdates(const Record& record) {
    ServiceKeysToContentUpdates all = *record.decision->updates;
    for (const auto& [file, former] :
         {std::pair(record.pair.first, record.ratings.first), std::pair(record.pair.second, record.ratings.second)}) {
        const RatingsManager::Ptr present = file->GetRatingsManager();
        for (auto& [service_key, updates] : all) {
            if (present->GetRating(service_key) == former->GetRating(service_key)) continue;
            std::erase_if(updates, [&](const ContentUpdate& update) {
                return update.GetDataType() == CONTENT_TYPE_RATINGS && update.GetHashes().contains(file->GetHash());
            });
        }
    }
    return all;
}

MediaResultPtr DuplicateBatch::GetMergedCopy(const MediaResult& file) const {
    MediaResultPtr copy = file.Duplicate();
    for (const Record& record : records_) {
        const auto& decision = record.decision;
        if (decision && (decision->hash_a == file.GetHash() || decision->hash_b == file.GetHash())) {
            ApplyUnwrittenUpdates({copy}, GetUpdates(record));
        }
    }
    return copy;
}

void DuplicateBatch::Decide(DuplicateType type, const Hash& first, const DuplicateActionOptions& options,
                            bool delete_first, bool delete_second, const KnownServices& services) {
    auto [a, b] = current_.value();
    if (a->GetHash() != first) std::swap(a, b);
    const DuplicateDeletion deletion{delete_first, delete_second, GetDeletionReason(type, delete_first, delete_second)};
    auto updates = std::make_shared<const ServiceKeysToContentUpdates>(
        MergeDuplicates(options, *GetMergedCopy(*a), *GetMergedCopy(*b), deletion, services));

    Record record{*current_, DuplicatePairDecision{type, a->GetHash(), b->GetHash(), std::move(updates)}};
    if (delete_first) record.deleted.push_back(a->GetHash());
    if (delete_second) record.deleted.push_back(b->GetHash());
    record.ratings = {current_->first->GetRatingsManager(), current_->second->GetRatingsManager()};
    due_to_be_deleted_.insert(record.deleted.begin(), record.deleted.end());
    records_.push_back(std::move(record));
    current_.reset();
}

void DuplicateBatch::Skip(const Hashes& deleted) {
    deleted_at_once_.insert(deleted.begin(), deleted.end());
    records_.push_back({current_.value()});
    current_.reset();
}

bool DuplicateBatch::GoBack(const CanShow& can_show) {
    if (std::ranges::all_of(records_, &Record::skipped_automatically)) return false;
    if (current_) unprocessed_.push_back(*std::exchange(current_, std::nullopt));
    // The pairs that were skipped automatically since the user's last decision come back with it.
    bool found = false;
    while (!found && !records_.empty()) {
        const Record record = std::move(records_.back());
        records_.pop_back();
        for (const Hash& hash : record.deleted) due_to_be_deleted_.erase(hash);
        found = !record.skipped_automatically && IsGood(record.pair, can_show);
        unprocessed_.push_back(record.pair);
    }
    return found;
}

int64_t DuplicateBatch::DropDecisionsWithoutKeptFile(const CanShow& is_there) {
    int64_t num_dropped = 0;
    for (Record& record : records_) {
        if (!record.decision) continue;
        // The better file may take the tags of the other one, even if that stays.
        const auto is_needed = [&](const Hash& hash) {
            return record.deleted.empty()
                       ? record.decision->duplicate_type == DUPLICATE_BETTER && hash == record.decision->hash_a
                       : !Contains(record.deleted, hash);
        };
        const auto is_needed_but_gone = [&](const MediaResultPtr& file) {
            return is_needed(file->GetHash()) && (deleted_at_once_.contains(file->GetHash()) || !is_there(*file));
        };
        if (!is_needed_but_gone(record.pair.first) && !is_needed_but_gone(record.pair.second)) continue;
        for (const Hash& hash : record.deleted) due_to_be_deleted_.erase(hash);
        record.deleted.clear();
        record.decision.reset();
        ++num_dropped;
    }
    return num_dropped;
}

std::vector<DuplicatePairDecision> DuplicateBatch::GetDecisions() const {
    std::vector<DuplicatePairDecision> decisions;
    for (const Record& record : records_) {
        if (!record.decision) continue;
        decisions.push_back(*record.decision);
        decisions.back().updates = std::make_shared<const ServiceKeysToContentUpdates>(GetUpdates(record));
    }
    return decisions;
}

std::vector<MediaResultPtr> DuplicateBatch::GetDeletedFiles() const {
    std::vector<MediaResultPtr> files;
    for (const Record& record : records_) {
        for (const MediaResultPtr& file : {record.pair.first, record.pair.second}) {
            if (Contains(record.deleted, file->GetHash())) files.push_back(file);
        }
    }
    return files;
}

int64_t DuplicateBatch::GetNumDecisions() const {
    return std::ranges::count_if(records_, [](const Record& record) { return record.decision.has_value(); });
}

bool DuplicateBatch::WasAllSkippedAutomatically() const {
    return !records_.empty() && std::ranges::all_of(records_, &Record::skipped_automatically);
}

}  // namespace tarvel::client

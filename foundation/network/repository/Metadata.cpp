#include "foundation/network/repository/Metadata.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::repository {

namespace {

// Times from outside must leave room for delays.
void CheckTime(int64_t timestamp) {
    constexpr int64_t MAX_TIME = int64_t{1} << 40;
    if (timestamp < 0 || timestamp > MAX_TIME) throw SerialisationException("An update has an impossible time!");
}

// The server's update job gives itself a little time too.
int64_t GetDelay(bool for_client) {
    return for_client ? Metadata::CLIENT_DELAY : 10;
}

std::string GetDueString(int64_t timestamp) {
    return "next update due " + (TimeHasPassed(timestamp) ? "imminently" : TimestampToPrettyTimeDelta(timestamp));
}

}  // namespace

void Metadata::AppendUpdate(std::vector<Hash> update_hashes, int64_t begin, int64_t end, int64_t next_update_due) {
    Lock lock(lock_);
    all_hashes_.insert(update_hashes.begin(), update_hashes.end());
    updates_[static_cast<int64_t>(updates_.size())] = {std::move(update_hashes), begin, end};
    next_update_due_ = next_update_due;
}

int64_t Metadata::GetNextUpdateIndex() const {
    Lock lock(lock_);
    return static_cast<int64_t>(updates_.size());
}

int64_t Metadata::GetNextUpdateBegin() const {
    Lock lock(lock_);
    return updates_.empty() ? GetNow() : updates_.rbegin()->second.end + 1;
}

bool Metadata::UpdateDue(bool for_client) const {
    Lock lock(lock_);
    // No update is due so late, unless the server's clock was wrong when it made the last one.
    if (next_update_due_ > GetNow() + 2 * UPDATE_DURATION) return true;
    return TimeHasPassed(next_update_due_ + GetDelay(for_client));
}

std::shared_ptr<Metadata> Metadata::GetSlice(int64_t from_update_index) const {
    Updates updates;
    int64_t next_update_due;
    {
        Lock lock(lock_);
        updates.insert(updates_.lower_bound(from_update_index), updates_.end());
        next_update_due = next_update_due_;
    }
    auto slice = std::make_shared<Metadata>();
    Lock lock(slice->lock_);
    slice->Set(std::move(updates), next_update_due);
    return slice;
}

void Metadata::UpdateFromSlice(const Metadata& slice) {
    auto copy = slice.GetSlice(0);
    Updates updates;
    int64_t next_update_due;
    {
        Lock lock(copy->lock_);
        updates = std::move(copy->updates_);
        next_update_due = copy->next_update_due_;
    }
    Lock lock(lock_);
    updates.merge(std::move(updates_));
    Set(std::move(updates), next_update_due);
}

std::vector<Hash> Metadata::GetUpdateHashes(int64_t update_index) const {
    Lock lock(lock_);
    auto update = updates_.find(update_index);
    if (update == updates_.end()) throw DataMissing("That update does not exist!");
    return update->second.hashes;
}

std::set<Hash> Metadata::GetUpdateHashes() const {
    Lock lock(lock_);
    return {all_hashes_.begin(), all_hashes_.end()};
}

bool Metadata::HasUpdateHash(const Hash& update_hash) const {
    Lock lock(lock_);
    return all_hashes_.contains(update_hash);
}

size_t Metadata::GetNumUpdateHashes() const {
    Lock lock(lock_);
    return all_hashes_.size();
}

std::vector<std::tuple<int64_t, int64_t, int64_t>> Metadata::GetUpdateIndicesAndTimes() const {
    Lock lock(lock_);
    std::vector<std::tuple<int64_t, int64_t, int64_t>> result;
    for (const auto& [index, update] : updates_) result.emplace_back(index, update.begin, update.end);
    return result;
}

std::vector<std::pair<int64_t, std::vector<Hash>>> Metadata::GetUpdateIndicesAndHashes() const {
    Lock lock(lock_);
    std::vector<std::pair<int64_t, std::vector<Hash>>> result;
    for (const auto& [index, update] : updates_) result.emplace_back(index, update.hashes);
    return result;
}

int64_t Metadata::GetEarliestTimestampForTheseHashes(const std::set<Hash>& hashes) const {
    Lock lock(lock_);
    for (const auto& [index, update] : updates_) {
        if (std::ranges::any_of(update.hashes, [&](const Hash& hash) { return hashes.contains(hash); })) {
            return update.end;
        }
    }
    return 0;
}

std::string Metadata::GetNextUpdateDueString(bool for_client) const {
    Lock lock(lock_);
    if (next_update_due_ == 0) return "have not yet synced metadata";
    return GetDueString(next_update_due_ + GetDelay(for_client));
}

std::pair<size_t, std::string> Metadata::GetUpdateInfo(bool for_client) const {
    Lock lock(lock_);
    if (updates_.empty()) return {0, "have not yet synchronised"};
    int64_t synchronised_to = 0;
    for (const auto& [index, update] : updates_) synchronised_to = std::max(synchronised_to, update.end);
    return {all_hashes_.size(),
            fmt::format("metadata synchronised up to {}, {}", TimestampToPrettyTimeDelta(synchronised_to),
                        GetDueString(next_update_due_ + (for_client ? CLIENT_DELAY : 0)))};
}

JsonValue Metadata::GetSerialisableTuple() const {
    Lock lock(lock_);
    return Serialisable::GetSerialisableTuple();
}

JsonValue Metadata::GetSerialisableInfo() const {
    JsonList updates;
    updates.reserve(updates_.size());
    for (const auto& [index, update] : updates_) {
        updates.push_back(ToJsonList(index, update.hashes, update.begin, update.end));
    }
    return ToJsonList(JsonValue(std::move(updates)), next_update_due_);
}

void Metadata::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::vector<std::tuple<int64_t, std::vector<Hash>, int64_t, int64_t>> rows;
    int64_t next_update_due;
    ReadJsonList(info, rows, next_update_due);
    CheckTime(next_update_due);
    Updates updates;
    for (auto& [index, hashes, begin, end] : rows) {
        CheckTime(begin);
        CheckTime(end);
        updates[index] = {std::move(hashes), begin, end};
    }
    Lock lock(lock_);
    Set(std::move(updates), next_update_due);
}

void Metadata::Set(Updates updates, int64_t next_update_due) {
    updates_ = std::move(updates);
    all_hashes_.clear();
    for (const auto& [index, update] : updates_) all_hashes_.insert(update.hashes.begin(), update.hashes.end());
    next_update_due_ = next_update_due;
}

}  // namespace tarvel::repository

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <tuple>
#include <unordered_set>
#include <utility>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::repository {

// A repository's index of update files: which files hold the changes of which period, and when the next ones are due.
// The server appends to its own, clients merge slices of it into theirs. Any thread may call it.
//
// Clients look for updates some minutes after they are due (for_client), so that the server has them ready.
class Metadata : public Serialisable<Metadata, SERIALISABLE_TYPE_METADATA, 1> {
public:
    static constexpr int64_t CLIENT_DELAY = 20 * 60;

    void AppendUpdate(std::vector<Hash> update_hashes, int64_t begin, int64_t end, int64_t next_update_due);

    int64_t GetNextUpdateIndex() const;
    int64_t GetNextUpdateBegin() const;  // one second after the last period; now when there is none
    bool UpdateDue(bool for_client = false) const;

    // The entries from this index on.
    std::shared_ptr<Metadata> GetSlice(int64_t from_update_index) const;
    void UpdateFromSlice(const Metadata& slice);

    std::vector<Hash> GetUpdateHashes(int64_t update_index) const;  // throws DataMissing for an unknown index
    std::set<Hash> GetUpdateHashes() const;
    bool HasUpdateHash(const Hash& update_hash) const;
    size_t GetNumUpdateHashes() const;
    std::vector<std::tuple<int64_t, int64_t, int64_t>> GetUpdateIndicesAndTimes() const;  // index, begin, end
    std::vector<std::pair<int64_t, std::vector<Hash>>> GetUpdateIndicesAndHashes() const;

    // Returns the end of the first update period that contains any of the hashes, or 0.
    int64_t GetEarliestTimestampForTheseHashes(const std::set<Hash>& hashes) const;

    std::string GetNextUpdateDueString(bool for_client = false) const;
    std::pair<size_t, std::string> GetUpdateInfo(bool for_client = false) const;  // number of update files, status

    JsonValue GetSerialisableTuple() const override;

protected:
    JsonValue GetSerialisableInfo() const override REQUIRES(lock_);
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    struct Update {
        std::vector<Hash> hashes;
        int64_t begin = 0;
        int64_t end = 0;
    };
    using Updates = std::map<int64_t, Update>;

    void Set(Updates updates, int64_t next_update_due) REQUIRES(lock_);

    Updates updates_ GUARDED_BY(lock_);                      // by index
    std::unordered_set<Hash> all_hashes_ GUARDED_BY(lock_);  // those of updates_
    int64_t next_update_due_ GUARDED_BY(lock_) = 0;          // 0: never synchronised
    mutable Mutex lock_;
};

}  // namespace tarvel::repository

#pragma once

#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "client/media/db_actions/DuplicateActions.h"
#include "client/media/duplicates/MergeDuplicates.h"

namespace tarvel::client {

using FilePair = std::pair<MediaResultPtr, MediaResultPtr>;

// The potential pairs that the duplicate filter goes through before it writes, and what the user has decided about
// them. It writes nothing and changes no shared record, so going back undoes a decision completely. Not thread-safe.
class DuplicateBatch {
public:
    using CanShow = std::function<bool(const MediaResult&)>;

    DuplicateBatch() = default;
    explicit DuplicateBatch(std::vector<FilePair> pairs) : unprocessed_(std::move(pairs)) {}  // the last comes first

    // Makes the next pair the current one, and returns false if there is none. A pair is skipped automatically when one
    // of its files cannot be shown or is due to be deleted.
    bool Advance(const CanShow& can_show);
    const std::optional<FilePair>& GetCurrentPair() const { return current_; }
    std::vector<FilePair> GetNextPairs(size_t max_number, const CanShow& can_show) const;  // as Advance would give them

    // These two need a current pair, and leave none. `first` is the file of the pair that the decision is about. The
    // merge sees the files as the earlier decisions leave them.
    void Decide(DuplicateType type, const Hash& first, const DuplicateActionOptions& options, bool delete_first,
                bool delete_second, const KnownServices& services);
    // The user may have deleted files of the pair at once, which going back does not undo.
    void Skip(const Hashes& deleted = {});

    // Undoes the user's last decisions and skips, up to one whose pair can still be shown. Advance then gives that pair
    // again. Returns false if there is none.
    bool GoBack(const CanShow& can_show);

    // Turns decisions in favour of a file that has gone since into skips, so that the other one keeps its place and its
    // tags. Returns their number.
    int64_t DropDecisionsWithoutKeptFile(const CanShow& is_there);

    std::vector<DuplicatePairDecision> GetDecisions() const;
    std::vector<MediaResultPtr> GetDeletedFiles() const;  // those that the decisions delete
    int64_t GetNumDecisions() const;
    int64_t GetNumProcessed() const { return std::ssize(records_); }
    int64_t GetNumUnprocessed() const { return std::ssize(unprocessed_); }  // without the current pair
    bool WasAllSkippedAutomatically() const;                                // false before any pair is processed

private:
    struct Record {
        FilePair pair;
        std::optional<DuplicatePairDecision> decision = {};  // none for a skip
        std::vector<Hash> deleted = {};
        bool skipped_automatically = false;
        std::pair<RatingsManager::Ptr, RatingsManager::Ptr> ratings = {};  // of the pair, when the user decided
    };

    bool IsGood(const FilePair& pair, const CanShow& can_show) const;
    // Leaves out the ratings of files that the user has rated since the decision.
    static ServiceKeysToContentUpdates GetUpdates(const Record& record);
    MediaResultPtr GetMergedCopy(const MediaResult& file) const;

    std::vector<FilePair> unprocessed_;
    std::optional<FilePair> current_;
    std::vector<Record> records_;
    Hashes due_to_be_deleted_;
    Hashes deleted_at_once_;
};

}  // namespace tarvel::client

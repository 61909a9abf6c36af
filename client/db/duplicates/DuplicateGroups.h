#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/files/ContentUpdates.h"
#include "client/db/similarity/PerceptualHashes.h"
#include "client/media/db_actions/DuplicateActions.h"

namespace tarvel::client {

using MediaId = int64_t;       // a group of files that are one picture; the best of them is its king
using AlternatesId = int64_t;  // a group of such groups that are related, such as two versions of a drawing

// What the user decided about files that look alike. Owned by the database and used on its thread.
//
// Relations are between groups, never between single files. A group without a row yet is that of a single file; the row
// is made by the first operation that needs it. After each operation:
//
// - A file is in one group at most, and a group in one alternates group at most.
// - Two groups are a potential pair only while nothing is decided about them: not when they are one, nor when they are
//   confirmed alternates, nor when their alternates groups are false positives of each other.
// - When a decision is taken back, its files are due for the search for potential pairs again.
class DuplicateGroups : FamilyTools {
public:
    DuplicateGroups(const FamilyTools& tools, Publisher& publisher, PerceptualHashes& perceptual_hashes,
                    ContentUpdates& content_updates)
        : FamilyTools(tools),
          publisher_(publisher),
          perceptual_hashes_(perceptual_hashes),
          content_updates_(content_updates) {}

    void ServeActions(ActionHandlers& actions);

    std::optional<MediaId> FindMediaId(HashId hash_id);
    std::optional<AlternatesId> FindAlternatesId(MediaId media_id);
    bool IsKing(MediaId media_id, HashId hash_id);
    std::vector<AlternatesId> GetFalsePositives(AlternatesId alternates_id);
    std::vector<MediaId> GetConfirmedAlternates(MediaId media_id);
    std::vector<MediaId> GetAlternates(AlternatesId alternates_id);
    std::vector<MediaId> GetPotentials(MediaId media_id);

    // A group that loses its king is dissolved.
    void RemoveFile(HashId hash_id);

private:
    friend class VersionSteps;  // converts the pairs of older libraries to groups

    // A table of pairs of groups, which it stores with the smaller id first.
    class Pairs {
    public:
        Pairs(Sqlite& db, std::string table, const std::string& id);
        bool Has(int64_t a, int64_t b);
        std::vector<int64_t> GetPartners(int64_t id);
        void Add(int64_t a, int64_t b);
        void Delete(int64_t a, int64_t b);
        void DeleteAll(int64_t id);

    private:
        Sqlite& db_;
        const std::string table_, smaller_, larger_;
    };
    using Potential = std::pair<MediaId, int64_t>;  // and its distance

    MediaId GetMediaId(HashId hash_id);
    AlternatesId GetAlternatesId(MediaId media_id);
    std::vector<HashId> GetFiles(MediaId media_id);
    void SetKing(MediaId media_id, HashId hash_id);

    void Decide(const DuplicatePairDecision& decision);
    void SetBetter(HashId better, HashId worse);
    void SetSameQuality(HashId a, HashId b);
    MediaId Separate(HashId hash_id);  // a file that is not the king

    void AddPotentials(MediaId media_id, const std::vector<Potential>& others);
    void ClearPotentials(const std::vector<MediaId>& some, const std::vector<MediaId>& others);
    void SetFalsePositives(AlternatesId a, AlternatesId b);
    void SetAlternates(MediaId a, MediaId b);
    void Merge(MediaId kept, MediaId merged);

    void Dissolve(MediaId media_id);
    void LeaveAlternates(MediaId media_id);
    void ResetSearchOfAlternates(AlternatesId alternates_id);

    void ClearFalsePositives(const std::vector<Hash>& hashes);
    void ClearFalsePositivesBetween(const std::vector<Hash>& hashes);
    void DissolveAlternates(const std::vector<Hash>& hashes);
    void DeleteAllPotentials();
    void SearchForPotentials(int distance, const JobKeyPtr& job_key, std::optional<int64_t> stop_time);

    template <class Act>
    void ForEachMedia(const std::vector<Hash>& hashes, const Act& act);

    Publisher& publisher_;
    PerceptualHashes& perceptual_hashes_;
    ContentUpdates& content_updates_;

    Pairs potentials_{db_, "potential_duplicate_pairs", "media_id"};
    Pairs confirmed_alternates_{db_, "confirmed_alternate_pairs", "media_id"};
    Pairs false_positives_{db_, "duplicate_false_positives", "alternates_group_id"};
};

}  // namespace tarvel::client

#include "client/db/duplicates/DuplicateGroups.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>

namespace tarvel::client {

namespace {

constexpr int64_t FILES_BETWEEN_PROGRESS = 25;

}  // namespace

void DuplicateGroups::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::duplicate_pair_status, [this](const std::vector<DuplicatePairDecision>& decisions) {
        for (const DuplicatePairDecision& decision : decisions) Decide(decision);
    });
    actions.Serve(action::duplicate_set_king, [this](const Hash& hash) {
        const HashId hash_id = definitions_.GetHashId(hash);
        SetKing(GetMediaId(hash_id), hash_id);
    });
    actions.Serve(action::clear_false_positive_relations, &DuplicateGroups::ClearFalsePositives, this);
    actions.Serve(action::clear_false_positive_relations_between_groups, &DuplicateGroups::ClearFalsePositivesBetween,
                  this);
    actions.Serve(action::dissolve_alternates_group, &DuplicateGroups::DissolveAlternates, this);
    actions.Serve(action::dissolve_duplicates_group, [this](const std::vector<Hash>& hashes) {
        ForEachMedia(hashes, [this](MediaId media_id) { Dissolve(media_id); });
    });
    actions.Serve(action::remove_alternates_member, [this](const std::vector<Hash>& hashes) {
        ForEachMedia(hashes, [this](MediaId media_id) { LeaveAlternates(media_id); });
    });
    actions.Serve(action::remove_duplicates_member, [this](const std::vector<Hash>& hashes) {
        for (HashId hash_id : definitions_.FindHashIds(hashes)) RemoveFile(hash_id);
    });
    actions.Serve(action::remove_potential_pairs, [this](const std::vector<Hash>& hashes) {
        ForEachMedia(hashes, [this](MediaId media_id) { potentials_.DeleteAll(media_id); });
    });
    actions.Serve(action::delete_potential_duplicate_pairs, &DuplicateGroups::DeleteAllPotentials, this);
    actions.Serve(action::maintain_similar_files_search_for_potential_duplicates, &DuplicateGroups::SearchForPotentials,
                  this);
}

// Files without a group are skipped.
template <class Act>
void DuplicateGroups::ForEachMedia(const std::vector<Hash>& hashes, const Act& act) {
    for (HashId hash_id : definitions_.FindHashIds(hashes)) {
        if (auto media_id = FindMediaId(hash_id)) act(*media_id);
    }
}

// ---- pairs

DuplicateGroups::Pairs::Pairs(Sqlite& db, std::string table, const std::string& id)
    : db_(db), table_(std::move(table)), smaller_("smaller_" + id), larger_("larger_" + id) {}

bool DuplicateGroups::Pairs::Has(int64_t a, int64_t b) {
    return db_
        .QueryOne<int>(fmt::format("SELECT 1 FROM {} WHERE {} = ? AND {} = ?;", table_, smaller_, larger_),
                       std::min(a, b), std::max(a, b))
        .has_value();
}

std::vector<int64_t> DuplicateGroups::Pairs::GetPartners(int64_t id) {
    return db_.QueryList<int64_t>(fmt::format("SELECT {} FROM {} WHERE {} = ?1 UNION SELECT {} FROM {} WHERE {} = ?1;",
                                              larger_, table_, smaller_, smaller_, table_, larger_),
                                  id);
}

void DuplicateGroups::Pairs::Add(int64_t a, int64_t b) {
    if (a == b) return;
    db_.Execute(fmt::format("INSERT OR IGNORE INTO {} ({}, {}) VALUES (?, ?);", table_, smaller_, larger_),
                std::min(a, b), std::max(a, b));
}

void DuplicateGroups::Pairs::Delete(int64_t a, int64_t b) {
    db_.Execute(fmt::format("DELETE FROM {} WHERE {} = ? AND {} = ?;", table_, smaller_, larger_), std::min(a, b),
                std::max(a, b));
}

void DuplicateGroups::Pairs::DeleteAll(int64_t id) {
    db_.Execute(fmt::format("DELETE FROM {} WHERE {} = ?1 OR {} = ?1;", table_, smaller_, larger_), id);
}

// ---- groups

std::optional<MediaId> DuplicateGroups::FindMediaId(HashId hash_id) {
    return db_.QueryOne<MediaId>("SELECT media_id FROM duplicate_file_members WHERE hash_id = ?;", hash_id);
}

MediaId DuplicateGroups::GetMediaId(HashId hash_id) {
    if (auto media_id = FindMediaId(hash_id)) return *media_id;
    MediaId media_id = *db_.Insert("INSERT INTO duplicate_files (king_hash_id) VALUES (?);", hash_id);
    db_.Execute("INSERT INTO duplicate_file_members (media_id, hash_id) VALUES (?, ?);", media_id, hash_id);
    return media_id;
}

std::optional<AlternatesId> DuplicateGroups::FindAlternatesId(MediaId media_id) {
    return db_.QueryOne<AlternatesId>(
        "SELECT alternates_group_id FROM alternate_file_group_members WHERE media_id = ?;", media_id);
}

AlternatesId DuplicateGroups::GetAlternatesId(MediaId media_id) {
    if (auto alternates_id = FindAlternatesId(media_id)) return *alternates_id;
    AlternatesId alternates_id = *db_.Insert("INSERT INTO alternate_file_groups DEFAULT VALUES;");
    db_.Execute("INSERT INTO alternate_file_group_members (alternates_group_id, media_id) VALUES (?, ?);",
                alternates_id, media_id);
    return alternates_id;
}

bool DuplicateGroups::IsKing(MediaId media_id, HashId hash_id) {
    return db_.QueryOne<HashId>("SELECT king_hash_id FROM duplicate_files WHERE media_id = ?;", media_id) == hash_id;
}

void DuplicateGroups::SetKing(MediaId media_id, HashId hash_id) {
    db_.Execute("UPDATE duplicate_files SET king_hash_id = ? WHERE media_id = ?;", hash_id, media_id);
}

std::vector<HashId> DuplicateGroups::GetFiles(MediaId media_id) {
    return db_.QueryList<HashId>("SELECT hash_id FROM duplicate_file_members WHERE media_id = ?;", media_id);
}

std::vector<MediaId> DuplicateGroups::GetAlternates(AlternatesId alternates_id) {
    return db_.QueryList<MediaId>("SELECT media_id FROM alternate_file_group_members WHERE alternates_group_id = ?;",
                                  alternates_id);
}

std::vector<AlternatesId> DuplicateGroups::GetFalsePositives(AlternatesId alternates_id) {
    return false_positives_.GetPartners(alternates_id);
}

std::vector<MediaId> DuplicateGroups::GetConfirmedAlternates(MediaId media_id) {
    return confirmed_alternates_.GetPartners(media_id);
}

std::vector<MediaId> DuplicateGroups::GetPotentials(MediaId media_id) {
    return potentials_.GetPartners(media_id);
}

// ---- decisions

void DuplicateGroups::Decide(const DuplicatePairDecision& decision) {
    if (decision.updates && !decision.updates->empty()) content_updates_.Apply(decision.updates);
    HashId a = definitions_.GetHashId(decision.hash_a);
    HashId b = definitions_.GetHashId(decision.hash_b);
    DuplicateType type = decision.duplicate_type;
    if (type == DUPLICATE_WORSE) {
        std::swap(a, b);
        type = DUPLICATE_BETTER;
    }
    const MediaId media_a = GetMediaId(a);
    const MediaId media_b = GetMediaId(b);
    // A merge deletes the pair itself. Where only one file leaves its group for the other, they remain a pair.
    if (type != DUPLICATE_BETTER && type != DUPLICATE_SAME_QUALITY) potentials_.Delete(media_a, media_b);
    if (a == b) return;
    switch (type) {
        case DUPLICATE_FALSE_POSITIVE:
            SetFalsePositives(GetAlternatesId(media_a), GetAlternatesId(media_b));
            break;
        case DUPLICATE_ALTERNATE:
            SetAlternates(media_a, media_b);
            break;
        case DUPLICATE_BETTER:
            SetBetter(a, b);
            break;
        case DUPLICATE_SAME_QUALITY:
            SetSameQuality(a, b);
            break;
        case DUPLICATE_POTENTIAL:
            AddPotentials(media_a, {{media_b, 0}});
            break;
        default:
            throw DataMissing("That is no decision about two files!");
    }
}

void DuplicateGroups::SetBetter(HashId better, HashId worse) {
    const MediaId media_id = GetMediaId(better);
    MediaId other_id = GetMediaId(worse);
    if (media_id == other_id) {
        if (IsKing(media_id, worse)) SetKing(media_id, better);
        return;
    }
    // What is better than the worse file need not be worse than the better one.
    if (!IsKing(other_id, worse)) other_id = Separate(worse);
    Merge(media_id, other_id);
}

void DuplicateGroups::SetSameQuality(HashId a, HashId b) {
    const MediaId media_a = GetMediaId(a);
    const MediaId media_b = GetMediaId(b);
    if (media_a == media_b) return;
    const bool is_a_king = IsKing(media_a, a);
    const bool is_b_king = IsKing(media_b, b);
    if (is_b_king) {
        Merge(media_a, media_b);
    } else if (is_a_king) {
        Merge(media_b, media_a);
    } else {
        Merge(media_a, Separate(b));
    }
}

MediaId DuplicateGroups::Separate(HashId hash_id) {
    RemoveFile(hash_id);
    return GetMediaId(hash_id);
}

// ---- relations

void DuplicateGroups::AddPotentials(MediaId media_id, const std::vector<Potential>& others) {
    const auto alternates_id = FindAlternatesId(media_id);
    for (auto [other_id, distance] : others) {
        if (other_id == media_id || confirmed_alternates_.Has(media_id, other_id)) continue;
        if (alternates_id) {
            auto other_alternates_id = FindAlternatesId(other_id);
            if (other_alternates_id && false_positives_.Has(*alternates_id, *other_alternates_id)) continue;
        }
        db_.Execute(
            "INSERT OR IGNORE INTO potential_duplicate_pairs (smaller_media_id, larger_media_id, distance) VALUES (?, "
            "?, ?);",
            std::min(media_id, other_id), std::max(media_id, other_id), distance);
    }
}

void DuplicateGroups::ClearPotentials(const std::vector<MediaId>& some, const std::vector<MediaId>& others) {
    const std::set<MediaId> wanted(others.begin(), others.end());
    for (MediaId media_id : some) {
        for (MediaId partner_id : potentials_.GetPartners(media_id)) {
            if (wanted.contains(partner_id)) potentials_.Delete(media_id, partner_id);
        }
    }
}

void DuplicateGroups::SetFalsePositives(AlternatesId a, AlternatesId b) {
    if (a == b) return;
    ClearPotentials(GetAlternates(a), GetAlternates(b));
    false_positives_.Add(a, b);
}

void DuplicateGroups::SetAlternates(MediaId a, MediaId b) {
    if (a == b) return;
    potentials_.Delete(a, b);
    const AlternatesId alternates_a = GetAlternatesId(a);
    const AlternatesId alternates_b = GetAlternatesId(b);
    if (false_positives_.Has(alternates_a, alternates_b)) return;
    confirmed_alternates_.Add(a, b);
    if (alternates_a == alternates_b) return;

    // What is unrelated to one side is unrelated to both now.
    for (AlternatesId unrelated : false_positives_.GetPartners(alternates_a)) {
        ClearPotentials(GetAlternates(alternates_b), GetAlternates(unrelated));
    }
    db_.Execute("UPDATE alternate_file_group_members SET alternates_group_id = ? WHERE alternates_group_id = ?;",
                alternates_a, alternates_b);
    for (AlternatesId unrelated : false_positives_.GetPartners(alternates_b)) {
        false_positives_.Delete(alternates_b, unrelated);
        SetFalsePositives(alternates_a, unrelated);
    }
    db_.Execute("DELETE FROM alternate_file_groups WHERE alternates_group_id = ?;", alternates_b);
}

void DuplicateGroups::Merge(MediaId kept, MediaId merged) {
    potentials_.Delete(kept, merged);
    const AlternatesId kept_alternates = GetAlternatesId(kept);
    const AlternatesId merged_alternates = GetAlternatesId(merged);
    if (kept_alternates != merged_alternates) {
        false_positives_.Delete(kept_alternates, merged_alternates);
        SetAlternates(kept, merged);
    }
    db_.Execute("UPDATE duplicate_file_members SET media_id = ? WHERE media_id = ?;", kept, merged);

    std::vector<Potential> potentials;
    for (auto [smaller, larger, distance] : db_.Query<MediaId, MediaId, int64_t>(
             "SELECT smaller_media_id, larger_media_id, distance FROM potential_duplicate_pairs WHERE smaller_media_id "
             "= ?1 OR larger_media_id = ?1;",
             merged)) {
        potentials.emplace_back(smaller == merged ? larger : smaller, distance);
    }
    const std::vector<MediaId> confirmed = confirmed_alternates_.GetPartners(merged);
    potentials_.DeleteAll(merged);
    confirmed_alternates_.DeleteAll(merged);
    for (MediaId partner_id : confirmed) confirmed_alternates_.Add(kept, partner_id);
    ClearPotentials({kept}, confirmed_alternates_.GetPartners(kept));
    AddPotentials(kept, potentials);

    db_.Execute("DELETE FROM alternate_file_group_members WHERE media_id = ?;", merged);
    db_.Execute("DELETE FROM duplicate_files WHERE media_id = ?;", merged);
}

// ---- taking decisions back

void DuplicateGroups::RemoveFile(HashId hash_id) {
    auto media_id = FindMediaId(hash_id);
    if (!media_id) return;
    if (IsKing(*media_id, hash_id)) {
        Dissolve(*media_id);
        return;
    }
    db_.Execute("DELETE FROM duplicate_file_members WHERE hash_id = ?;", hash_id);
    perceptual_hashes_.ResetSearch({hash_id});
}

void DuplicateGroups::Dissolve(MediaId media_id) {
    LeaveAlternates(media_id);
    potentials_.DeleteAll(media_id);
    perceptual_hashes_.ResetSearch(GetFiles(media_id));
    db_.Execute("DELETE FROM duplicate_file_members WHERE media_id = ?;", media_id);
    db_.Execute("DELETE FROM duplicate_files WHERE media_id = ?;", media_id);
}

void DuplicateGroups::LeaveAlternates(MediaId media_id) {
    auto alternates_id = FindAlternatesId(media_id);
    if (!alternates_id) return;
    db_.Execute("DELETE FROM alternate_file_group_members WHERE media_id = ?;", media_id);
    confirmed_alternates_.DeleteAll(media_id);
    if (GetAlternates(*alternates_id).empty()) {
        db_.Execute("DELETE FROM alternate_file_groups WHERE alternates_group_id = ?;", *alternates_id);
        false_positives_.DeleteAll(*alternates_id);
    }
    perceptual_hashes_.ResetSearch(GetFiles(media_id));
}

void DuplicateGroups::ResetSearchOfAlternates(AlternatesId alternates_id) {
    for (MediaId media_id : GetAlternates(alternates_id)) perceptual_hashes_.ResetSearch(GetFiles(media_id));
}

void DuplicateGroups::ClearFalsePositives(const std::vector<Hash>& hashes) {
    ForEachMedia(hashes, [this](MediaId media_id) {
        auto alternates_id = FindAlternatesId(media_id);
        if (!alternates_id) return;
        false_positives_.DeleteAll(*alternates_id);
        ResetSearchOfAlternates(*alternates_id);
    });
}

void DuplicateGroups::ClearFalsePositivesBetween(const std::vector<Hash>& hashes) {
    std::set<AlternatesId> groups;
    ForEachMedia(hashes, [&](MediaId media_id) {
        if (auto alternates_id = FindAlternatesId(media_id)) groups.insert(*alternates_id);
    });
    if (groups.size() < 2) return;
    for (AlternatesId alternates_id : groups) {
        for (AlternatesId partner_id : false_positives_.GetPartners(alternates_id)) {
            if (groups.contains(partner_id)) false_positives_.Delete(alternates_id, partner_id);
        }
        ResetSearchOfAlternates(alternates_id);
    }
}

void DuplicateGroups::DissolveAlternates(const std::vector<Hash>& hashes) {
    ForEachMedia(hashes, [this](MediaId media_id) {
        auto alternates_id = FindAlternatesId(media_id);
        if (!alternates_id) return;
        for (MediaId member_id : GetAlternates(*alternates_id)) Dissolve(member_id);
    });
}

// ---- potential pairs

void DuplicateGroups::DeleteAllPotentials() {
    perceptual_hashes_.ResetSearch(db_.QueryList<HashId>(
        "SELECT hash_id FROM duplicate_file_members WHERE media_id IN (SELECT smaller_media_id FROM "
        "potential_duplicate_pairs UNION SELECT larger_media_id FROM potential_duplicate_pairs);"));
    db_.Execute("DELETE FROM potential_duplicate_pairs;");
}

void DuplicateGroups::SearchForPotentials(int distance, const JobKeyPtr& job_key, std::optional<int64_t> stop_time) {
    LongJobMessage message(publisher_, job_key, "similar files duplicate pair discovery", stop_time);
    const std::vector<HashId> hash_ids = perceptual_hashes_.GetUnsearched(distance);
    const auto total = static_cast<int64_t>(hash_ids.size());
    int64_t done = 0;
    for (HashId hash_id : hash_ids) {
        if (message.ShouldStop()) break;
        if (done % FILES_BETWEEN_PROGRESS == 0) message.Show("searched ", done, total, " files");
        const MediaId media_id = GetMediaId(hash_id);
        std::vector<Potential> potentials;
        for (auto [similar_id, its_distance] : perceptual_hashes_.Search(hash_id, distance)) {
            if (similar_id != hash_id) potentials.emplace_back(GetMediaId(similar_id), its_distance);
        }
        AddPotentials(media_id, potentials);
        perceptual_hashes_.SetSearched(hash_id, distance);
        ++done;
    }
}

}  // namespace tarvel::client

#include "client/db/duplicates/DuplicateQueries.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <random>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::client {

namespace {

constexpr int MAX_PAIRS_READ = 2500;
constexpr size_t MAX_PAIRS_FOR_FILTERING = 250;
constexpr size_t MAX_RANDOM_GROUPS = 1000;

struct PotentialPair {
    MediaId a;
    MediaId b;
};

std::mt19937& GetRandom() {
    thread_local std::mt19937 random{std::random_device()()};
    return random;
}

// From pairs of one distance: those that the user can decide one after the other without an earlier decision settling a
// later one. A group comes once, or with all its partners. Groups with few pairs come first.
std::vector<PotentialPair> ChooseIndependentPairs(const std::vector<PotentialPair>& pairs, std::set<MediaId>& used,
                                                  size_t max_number) {
    std::map<MediaId, std::vector<PotentialPair>> by_group;
    for (const PotentialPair& pair : pairs) {
        by_group[pair.a].push_back(pair);
        by_group[pair.b].push_back(pair);
    }
    std::vector<std::pair<size_t, MediaId>> groups;
    for (const auto& [media_id, its_pairs] : by_group) groups.emplace_back(its_pairs.size(), media_id);
    std::ranges::sort(groups);

    std::vector<PotentialPair> chosen;
    for (auto [count, media_id] : groups) {
        if (used.contains(media_id)) continue;
        std::set<MediaId> used_now;
        for (const PotentialPair& pair : by_group[media_id]) {
            if (used.contains(pair.a) || used.contains(pair.b)) continue;
            if (chosen.size() == max_number) return chosen;
            chosen.push_back(pair);
            used_now.insert({pair.a, pair.b});
        }
        used.merge(used_now);
    }
    return chosen;
}

}  // namespace

void DuplicateQueries::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::file_duplicate_info, &DuplicateQueries::GetInfo, this);
    actions.Serve(action::file_duplicate_hashes, &DuplicateQueries::GetRelatedHashes, this);
    actions.Serve(action::potential_duplicates_count, &DuplicateQueries::CountPotentials, this);
    actions.Serve(action::duplicate_pairs_for_filtering, &DuplicateQueries::GetPairsForFiltering, this);
    actions.Serve(action::random_potential_duplicate_hashes, &DuplicateQueries::GetRandomPotentials, this);
}

// ---- the best file of a group

std::vector<HashId> DuplicateQueries::GetFiles(MediaId media_id, const ServiceKey& file_service_key) {
    if (file_service_key == COMBINED_FILE_SERVICE_KEY) {
        return db_.QueryList<HashId>("SELECT hash_id FROM duplicate_file_members WHERE media_id = ?;", media_id);
    }
    return db_.QueryList<HashId>(
        "SELECT hash_id FROM duplicate_file_members CROSS JOIN current_files USING (hash_id) WHERE media_id = ? AND "
        "service_id = ?;",
        media_id, services_.GetServiceId(file_service_key));
}

std::optional<HashId> DuplicateQueries::GetBestFile(MediaId media_id, const Choice& choice) {
    std::vector<HashId> files = GetFiles(media_id, choice.file_service_key);
    if (choice.allowed) std::erase_if(files, [&](HashId hash_id) { return !choice.allowed->contains(hash_id); });
    if (files.empty()) return std::nullopt;
    if (choice.preferred) {
        std::vector<HashId> preferred;
        std::ranges::copy_if(files, std::back_inserter(preferred),
                             [&](HashId hash_id) { return choice.preferred->contains(hash_id); });
        if (!preferred.empty()) files = std::move(preferred);
    }
    auto king = std::ranges::find_if(files, [&](HashId hash_id) { return groups_.IsKing(media_id, hash_id); });
    if (king != files.end()) return *king;
    return files[std::uniform_int_distribution<size_t>(0, files.size() - 1)(GetRandom())];
}

// ---- the relations of a file

std::vector<MediaId> DuplicateQueries::GetUnrelated(MediaId media_id) {
    std::vector<MediaId> unrelated;
    if (auto alternates_id = groups_.FindAlternatesId(media_id)) {
        for (AlternatesId partner_id : groups_.GetFalsePositives(*alternates_id)) {
            std::ranges::copy(groups_.GetAlternates(partner_id), std::back_inserter(unrelated));
        }
    }
    return unrelated;
}

std::vector<MediaId> DuplicateQueries::GetAlternates(MediaId media_id) {
    auto alternates_id = groups_.FindAlternatesId(media_id);
    if (!alternates_id) return {};
    std::vector<MediaId> alternates = groups_.GetAlternates(*alternates_id);
    std::erase(alternates, media_id);
    return alternates;
}

FileDuplicateInfo DuplicateQueries::GetInfo(const ServiceKey& file_service_key, const Hash& hash) {
    FileDuplicateInfo info;
    auto hash_id = definitions_.FindHashId(hash);
    auto media_id = hash_id ? groups_.FindMediaId(*hash_id) : std::nullopt;
    if (!media_id) return info;
    info.is_king = groups_.IsKing(*media_id, *hash_id);

    auto count = [&](DuplicateType type, const std::vector<MediaId>& groups) {
        auto number =
            std::ranges::count_if(groups, [&](MediaId other) { return !GetFiles(other, file_service_key).empty(); });
        if (number > 0) info.counts[type] = number;
    };
    auto num_files = static_cast<int64_t>(GetFiles(*media_id, file_service_key).size());
    if (num_files > 1) info.counts[DUPLICATE_MEMBER] = num_files - 1;
    if (num_files > 0) count(DUPLICATE_POTENTIAL, groups_.GetPotentials(*media_id));
    count(DUPLICATE_ALTERNATE, GetAlternates(*media_id));
    count(DUPLICATE_CONFIRMED_ALTERNATE, groups_.GetConfirmedAlternates(*media_id));
    count(DUPLICATE_FALSE_POSITIVE, GetUnrelated(*media_id));
    return info;
}

std::set<HashId> DuplicateQueries::GetRelated(MediaId media_id, DuplicateType type, const Choice& choice) {
    if (type == DUPLICATE_MEMBER) {
        std::vector<HashId> files = GetFiles(media_id, choice.file_service_key);
        if (choice.allowed) std::erase_if(files, [&](HashId hash_id) { return !choice.allowed->contains(hash_id); });
        return {files.begin(), files.end()};
    }
    std::vector<MediaId> groups;
    if (type == DUPLICATE_FALSE_POSITIVE) groups = GetUnrelated(media_id);
    if (type == DUPLICATE_ALTERNATE) groups = GetAlternates(media_id);
    if (type == DUPLICATE_CONFIRMED_ALTERNATE) groups = groups_.GetConfirmedAlternates(media_id);
    if (type == DUPLICATE_POTENTIAL) groups = groups_.GetPotentials(media_id);
    if (type == DUPLICATE_KING) groups = {media_id};
    std::set<HashId> files;
    for (MediaId other : groups) {
        if (auto best = GetBestFile(other, choice)) files.insert(*best);
    }
    return files;
}

std::vector<Hash> DuplicateQueries::GetRelatedHashes(const DuplicateHashesQuery& query) {
    auto hash_id = definitions_.FindHashId(query.hash);
    auto media_id = hash_id ? groups_.FindMediaId(*hash_id) : std::nullopt;
    if (!media_id) return {query.hash};
    const Choice choice{query.file_service_key, query.allowed_hash_ids, query.preferred_hash_ids};
    std::set<HashId> related = GetRelated(*media_id, query.duplicate_type, choice);
    related.erase(*hash_id);
    std::vector<Hash> hashes = definitions_.GetHashes({related.begin(), related.end()});
    hashes.insert(hashes.begin(), query.hash);
    return hashes;
}

// ---- potential pairs

std::string DuplicateQueries::MakeMemberTest(const std::string& media_id, const ServiceKey& file_service_key) {
    if (file_service_key == COMBINED_FILE_SERVICE_KEY) return "1";
    return fmt::format(
        "EXISTS (SELECT 1 FROM duplicate_file_members AS members CROSS JOIN current_files USING (hash_id) WHERE "
        "members.media_id = {} AND service_id = {})",
        media_id, services_.GetServiceId(file_service_key));
}

void DuplicateQueries::WithMatchingPairs(const FileSearchContextPtr& context, bool both_files_match,
                                         const UsePairs& use) {
    const ServiceKey& file_service_key = context->GetFileServiceKey();
    const std::string is_smaller_there = MakeMemberTest("smaller_media_id", file_service_key);
    const std::string is_larger_there = MakeMemberTest("larger_media_id", file_service_key);
    Choice choice{file_service_key, {}, {}};
    if (context->HasNoPredicates() || context->IsJustSystemEverything()) {
        use(fmt::format("{} AND {}", is_smaller_there, is_larger_there), choice);
        return;
    }
    FileQuery query;
    query.context = context;
    query.apply_implicit_limit = false;
    const std::vector<HashId> found = file_search_.Find(query);
    (both_files_match ? choice.allowed : choice.preferred).emplace(found.begin(), found.end());

    std::set<MediaId> found_groups;
    for (MediaId media_id :
         db_.SelectFromList<MediaId>("SELECT media_id FROM duplicate_file_members WHERE hash_id IN {};", found)) {
        found_groups.insert(media_id);
    }
    TemporaryIntegerTable groups(db_, found_groups, "media_id");
    const std::string is_smaller_found = fmt::format("smaller_media_id IN (SELECT media_id FROM {})", groups.name());
    const std::string is_larger_found = fmt::format("larger_media_id IN (SELECT media_id FROM {})", groups.name());
    if (both_files_match) {
        use(fmt::format("{} AND {}", is_smaller_found, is_larger_found), choice);
    } else {
        use(fmt::format("(({} AND {}) OR ({} AND {}))", is_smaller_found, is_larger_there, is_larger_found,
                        is_smaller_there),
            choice);
    }
}

int64_t DuplicateQueries::CountPotentials(const FileSearchContextPtr& context, bool both_files_match) {
    int64_t count = 0;
    WithMatchingPairs(context, both_files_match, [&](const std::string& condition, const Choice&) {
        count =
            *db_.QueryOne<int64_t>(fmt::format("SELECT count(*) FROM potential_duplicate_pairs WHERE {};", condition));
    });
    return count;
}

std::vector<std::pair<Hash, Hash>> DuplicateQueries::GetPairsForFiltering(const FileSearchContextPtr& context,
                                                                          bool both_files_match) {
    std::vector<std::pair<Hash, Hash>> result;
    WithMatchingPairs(context, both_files_match, [&](const std::string& condition, const Choice& choice) {
        std::map<int64_t, std::vector<PotentialPair>> by_distance;
        for (auto [smaller, larger, distance] :
             db_.Query<MediaId, MediaId, int64_t>(fmt::format("SELECT smaller_media_id, larger_media_id, distance FROM "
                                                              "potential_duplicate_pairs WHERE {} LIMIT ?;",
                                                              condition),
                                                  MAX_PAIRS_READ)) {
            by_distance[distance].push_back({smaller, larger});
        }
        std::vector<PotentialPair> chosen;
        std::set<MediaId> used;
        for (const auto& [distance, pairs] : by_distance) {
            std::ranges::copy(ChooseIndependentPairs(pairs, used, MAX_PAIRS_FOR_FILTERING - chosen.size()),
                              std::back_inserter(chosen));
        }
        // The same file for a group in all its pairs.
        std::map<MediaId, std::optional<HashId>> best_files;
        auto get_best = [&](MediaId media_id) {
            auto [found, is_new] = best_files.try_emplace(media_id);
            if (is_new) found->second = GetBestFile(media_id, choice);
            return found->second;
        };
        for (const PotentialPair& pair : chosen) {
            auto a = get_best(pair.a);
            auto b = get_best(pair.b);
            if (a && b) result.emplace_back(definitions_.GetHash(*a), definitions_.GetHash(*b));
        }
    });
    return result;
}

std::vector<Hash> DuplicateQueries::GetRandomPotentials(const FileSearchContextPtr& context, bool both_files_match) {
    std::vector<Hash> result;
    WithMatchingPairs(context, both_files_match, [&](const std::string& condition, const Choice& choice) {
        std::set<MediaId> seen;
        for (auto [smaller, larger] : db_.Query<MediaId, MediaId>(fmt::format(
                 "SELECT smaller_media_id, larger_media_id FROM potential_duplicate_pairs WHERE {};", condition))) {
            seen.insert({smaller, larger});
            if (seen.size() >= MAX_RANDOM_GROUPS) break;
        }
        std::vector<MediaId> groups(seen.begin(), seen.end());
        std::ranges::shuffle(groups, GetRandom());
        for (MediaId media_id : groups) {
            auto best = GetBestFile(media_id, choice);
            if (!best) continue;
            result = GetRelatedHashes({choice.file_service_key, definitions_.GetHash(*best), DUPLICATE_POTENTIAL,
                                       choice.allowed, choice.preferred});
            return;
        }
    });
    return result;
}

}  // namespace tarvel::client

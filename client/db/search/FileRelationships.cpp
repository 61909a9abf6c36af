#include "client/db/search/FileRelationships.h"

#include <map>
#include <string>
#include <unordered_map>

namespace tarvel::client {

struct FileRelationships::Groups {
    std::unordered_map<int64_t, std::vector<HashId>> files;           // of each group, within the file service
    std::unordered_map<int64_t, std::vector<int64_t>> of_alternates;  // the groups that have any, by alternates group
};

FileRelationships::Groups FileRelationships::GetGroups(std::optional<ServiceId> file_service_id) {
    Groups groups;
    std::string sql = "SELECT media_id, hash_id FROM duplicate_file_members";
    if (file_service_id) {
        sql += " CROSS JOIN current_files USING (hash_id) WHERE service_id = " + std::to_string(*file_service_id);
    }
    for (auto [media_id, hash_id] : db_.Query<int64_t, HashId>(sql + ";")) groups.files[media_id].push_back(hash_id);
    for (auto [alternates_id, media_id] :
         db_.Query<int64_t, int64_t>("SELECT alternates_group_id, media_id FROM alternate_file_group_members;")) {
        if (groups.files.contains(media_id)) groups.of_alternates[alternates_id].push_back(media_id);
    }
    return groups;
}

std::vector<std::pair<HashId, int64_t>> FileRelationships::Count(DuplicateType type,
                                                                 std::optional<ServiceId> file_service_id) {
    Groups groups = GetGroups(file_service_id);
    std::map<int64_t, int64_t> counts;  // by group
    switch (type) {
        case DUPLICATE_MEMBER:
            for (const auto& [media_id, files] : groups.files) {
                counts[media_id] = static_cast<int64_t>(files.size()) - 1;
            }
            break;
        case DUPLICATE_ALTERNATE:
            for (const auto& [alternates_id, members] : groups.of_alternates) {
                for (int64_t media_id : members) counts[media_id] = static_cast<int64_t>(members.size()) - 1;
            }
            break;
        case DUPLICATE_FALSE_POSITIVE:
            for (auto [smaller, larger] :
                 db_.Query<int64_t, int64_t>("SELECT smaller_alternates_group_id, larger_alternates_group_id FROM "
                                             "duplicate_false_positives;")) {
                auto a = groups.of_alternates.find(smaller);
                auto b = groups.of_alternates.find(larger);
                if (a == groups.of_alternates.end() || b == groups.of_alternates.end()) continue;
                for (int64_t media_id : a->second) ++counts[media_id];
                for (int64_t media_id : b->second) ++counts[media_id];
            }
            break;
        case DUPLICATE_POTENTIAL:
            for (auto [smaller, larger] : db_.Query<int64_t, int64_t>(
                     "SELECT smaller_media_id, larger_media_id FROM potential_duplicate_pairs;")) {
                if (!groups.files.contains(smaller) || !groups.files.contains(larger)) continue;
                ++counts[smaller];
                ++counts[larger];
            }
            break;
        default:
            break;
    }
    std::vector<std::pair<HashId, int64_t>> result;
    for (auto [media_id, count] : counts) {
        if (count == 0) continue;
        for (HashId hash_id : groups.files.at(media_id)) result.emplace_back(hash_id, count);
    }
    return result;
}

HashIds FileRelationships::GetNotBest() {
    return MakeHashIds(db_.QueryList<HashId>(
        "SELECT hash_id FROM duplicate_file_members CROSS JOIN duplicate_files USING (media_id) WHERE hash_id != "
        "king_hash_id;"));
}

}  // namespace tarvel::client

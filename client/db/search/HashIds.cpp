#include "client/db/search/HashIds.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

namespace tarvel::client {

namespace {

// Ids are given out from 1 on, so a large set fills a good part of its range: marking is much quicker than sorting.
bool IsDense(const std::vector<HashId>& ids, HashId largest) {
    return ids.size() > 1000 && largest > 0 && static_cast<size_t>(largest) / 64 < ids.size();
}

}  // namespace

HashIds MakeHashIds(std::vector<HashId> ids) {
    if (std::ranges::adjacent_find(ids, std::ranges::greater_equal()) == ids.end()) return ids;
    auto [smallest, largest] = std::ranges::minmax(ids);
    if (smallest < 0 || !IsDense(ids, largest)) {
        std::ranges::sort(ids);
        ids.erase(std::ranges::unique(ids).begin(), ids.end());
        return ids;
    }
    std::vector<bool> marks(static_cast<size_t>(largest) + 1);
    for (HashId id : ids) marks[static_cast<size_t>(id)] = true;
    ids.clear();
    for (size_t id = 0; id < marks.size(); ++id) {
        if (marks[id]) ids.push_back(static_cast<HashId>(id));
    }
    return ids;
}

HashIds Intersect(const HashIds& a, const HashIds& b) {
    if (a.size() > b.size()) return Intersect(b, a);
    HashIds result;
    if (a.size() < b.size() / 32) {
        std::ranges::copy_if(a, std::back_inserter(result),
                             [&](HashId id) { return std::ranges::binary_search(b, id); });
    } else {
        result.reserve(a.size());
        std::ranges::set_intersection(a, b, std::back_inserter(result));
    }
    return result;
}

HashIds Unite(const HashIds& a, const HashIds& b) {
    HashIds result;
    result.reserve(a.size() + b.size());
    std::ranges::set_union(a, b, std::back_inserter(result));
    return result;
}

HashIds Subtract(const HashIds& a, const HashIds& b) {
    if (b.empty()) return a;
    HashIds result;
    result.reserve(a.size());
    std::ranges::set_difference(a, b, std::back_inserter(result));
    return result;
}

}  // namespace tarvel::client

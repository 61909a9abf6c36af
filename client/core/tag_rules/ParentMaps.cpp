#include "client/core/tag_rules/ParentMaps.h"

#include <algorithm>
#include <unordered_set>

#include "client/core/ClientConstants.h"

namespace tarvel::client {

// The pairs are sorted, so those of a child stand together.
ParentGraph::ParentGraph(const TagIndex& tags, const NumberPairs& pairs) : tags_(&tags), ranges_(tags.size()) {
    parents_.reserve(pairs.size());
    for (auto [child, parent] : pairs) {
        Range& range = ranges_[child];
        if (range.end == 0) range.begin = static_cast<uint32_t>(parents_.size());
        parents_.push_back(parent);
        range.end = static_cast<uint32_t>(parents_.size());
    }
    DropCycles(pairs);
}

// Climbs from every child, and drops the pairs that lead back to a tag on the way. Each tag is climbed from once.
void ParentGraph::DropCycles(const NumberPairs& pairs) {
    enum : uint8_t { NEW, ON_THE_WAY, DONE };
    std::vector<uint8_t> states(ranges_.size(), NEW);
    std::vector<std::pair<uint32_t, uint32_t>> way;  // a tag, and the next of its parents to look at
    auto climb = [&](uint32_t tag) {
        states[tag] = ON_THE_WAY;
        way.emplace_back(tag, ranges_[tag].begin);
    };
    for (auto [child, ignored] : pairs) {
        if (states[child] == NEW) climb(child);
        while (!way.empty()) {
            auto& [tag, next] = way.back();
            if (next == ranges_[tag].end) {
                states[tag] = DONE;
                way.pop_back();
                continue;
            }
            uint32_t& parent = parents_[next++];
            if (states[parent] == ON_THE_WAY) {
                parent = TagIndex::NONE;
            } else if (states[parent] == NEW) {
                climb(parent);
            }
        }
    }
}

std::vector<TagText> ParentGraph::GetAncestors(std::string_view tag) const {
    std::vector<TagText> result;
    uint32_t number = ranges_.empty() ? TagIndex::NONE : tags_->Find(tag);
    if (number == TagIndex::NONE) return result;

    std::vector<uint32_t> left;
    auto add_parents = [&](uint32_t child) {
        const Range& range = ranges_[child];
        for (uint32_t i = range.end; i > range.begin; --i) {
            if (parents_[i - 1] != TagIndex::NONE) left.push_back(parents_[i - 1]);
        }
    };
    add_parents(number);
    std::unordered_set<uint32_t> found;
    while (!left.empty()) {
        uint32_t parent = left.back();
        left.pop_back();
        if (!found.insert(parent).second) continue;
        result.push_back(tags_->GetText(parent));
        add_parents(parent);
    }
    return result;
}

ParentMaps::ParentMaps(const ServiceKeysToStatusesToPairs& rows, const GetSiblings& get_siblings) {
    auto is_before = [this](const auto& a, const auto& b) { return IsBefore(a, b); };
    std::map<ServiceKey, ParentGraph::NumberPairs> services;
    ParentGraph::NumberPairs combined;
    for (const auto& [service_key, statuses_to_pairs] : rows) {
        ParentGraph::NumberPairs pairs = CollapsePairs(statuses_to_pairs, *get_siblings(service_key));
        ParentGraph::NumberPairs both;
        std::ranges::set_union(combined, pairs, std::back_inserter(both), is_before);
        combined = std::move(both);
        services.emplace(service_key, std::move(pairs));
    }
    services.insert_or_assign(COMBINED_TAG_SERVICE_KEY, std::move(combined));
    for (const auto& [service_key, pairs] : services) {
        if (!pairs.empty()) services_.emplace(service_key, ParentGraph(tags_, pairs));
    }
}

// Most pairs have no siblings and are sorted already.
ParentGraph::NumberPairs ParentMaps::CollapsePairs(const StatusesToPairs& statuses_to_pairs,
                                                   const SiblingGroups& siblings) {
    ParentGraph::NumberPairs kept, changed;
    for (const TagPair* pair : GetCurrentAndPending(statuses_to_pairs)) {
        const TagText* child = siblings.FindIdeal(pair->first);
        const TagText* parent = siblings.FindIdeal(pair->second);
        (child || parent ? changed : kept)
            .emplace_back(child ? tags_.Add(*child) : tags_.Add(pair->first),
                          parent ? tags_.Add(*parent) : tags_.Add(pair->second));
    }
    auto is_before = [this](const auto& a, const auto& b) { return IsBefore(a, b); };
    std::ranges::sort(changed, is_before);
    ParentGraph::NumberPairs result;
    result.reserve(kept.size() + changed.size());
    std::ranges::merge(kept, changed, std::back_inserter(result), is_before);
    result.erase(std::unique(result.begin(), result.end()), result.end());
    return result;
}

bool ParentMaps::IsBefore(const std::pair<uint32_t, uint32_t>& a, const std::pair<uint32_t, uint32_t>& b) const {
    if (a.first != b.first) return tags_.GetText(a.first) < tags_.GetText(b.first);
    return a.second != b.second && tags_.GetText(a.second) < tags_.GetText(b.second);
}

const ParentGraph& ParentMaps::Get(const ServiceKey& service_key) const {
    auto found = services_.find(service_key);
    return found == services_.end() ? none_ : found->second;
}

}  // namespace tarvel::client

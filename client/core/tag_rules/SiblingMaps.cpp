#include "client/core/tag_rules/SiblingMaps.h"

#include <algorithm>

#include "client/core/ClientConstants.h"

namespace tarvel::client {

std::vector<const TagPair*> GetCurrentAndPending(const StatusesToPairs& statuses_to_pairs) {
    auto get_pairs = [&](ContentStatus status) {
        std::vector<const TagPair*> pairs;
        if (auto found = statuses_to_pairs.find(status); found != statuses_to_pairs.end()) {
            pairs.reserve(found->second.size());
            for (const TagPair& pair : found->second) pairs.push_back(&pair);
        }
        return pairs;
    };
    std::vector<const TagPair*> current = get_pairs(CONTENT_STATUS_CURRENT);
    std::vector<const TagPair*> pending = get_pairs(CONTENT_STATUS_PENDING);
    if (pending.empty()) return current;

    std::vector<const TagPair*> both;
    std::ranges::set_union(current, pending, std::back_inserter(both),
                           [](const TagPair* a, const TagPair* b) { return *a < *b; });
    return both;
}

// While the groups are being built, a member's "ideal" leads towards its ideal in one or more steps.
SiblingGroups::SiblingGroups(const TagIndex& tags, const std::vector<const NumberPairs*>& pairs)
    : tags_(&tags), members_(tags.size()) {
    for (uint32_t tag = 0; tag < members_.size(); ++tag) members_[tag] = {tag, tag};
    for (const NumberPairs* list : pairs) {
        for (auto [bad, good] : *list) {
            if (members_[bad].ideal != bad) continue;  // has a pair already
            uint32_t ideal = GetIdeal(good);
            if (ideal != bad) members_[bad].ideal = ideal;  // else it would be its own sibling
        }
    }
    for (uint32_t tag = 0; tag < members_.size(); ++tag) {
        uint32_t ideal = GetIdeal(tag);
        members_[tag].ideal = ideal;
        if (ideal != tag) members_[tag].next = std::exchange(members_[ideal].next, tag);
    }
}

// Shortens the way as it goes, so that long chains cost no more than short ones.
uint32_t SiblingGroups::GetIdeal(uint32_t tag) {
    while (members_[tag].ideal != tag) {
        uint32_t next = members_[tag].ideal;
        members_[tag].ideal = members_[next].ideal;
        tag = next;
    }
    return tag;
}

const TagText* SiblingGroups::FindIdeal(std::string_view tag) const {
    if (members_.empty()) return nullptr;
    uint32_t number = tags_->Find(tag);
    if (number == TagIndex::NONE || members_[number].ideal == number) return nullptr;
    return &tags_->GetText(members_[number].ideal);
}

TagSet SiblingGroups::Collapse(const TagSet& tags) const {
    if (members_.empty()) return tags;
    std::vector<uint32_t> numbers = tags_->FindAll(tags);
    for (uint32_t number : numbers) {
        if (number != TagIndex::NONE) __builtin_prefetch(&members_[number]);
    }
    std::vector<TagText> kept;  // still sorted
    kept.reserve(tags.size());
    std::vector<uint32_t> ideals;
    auto tag = tags.begin();
    for (uint32_t number : numbers) {
        if (number == TagIndex::NONE || members_[number].ideal == number) {
            kept.push_back(*tag);
        } else {
            ideals.push_back(members_[number].ideal);
        }
        ++tag;
    }
    if (ideals.empty()) return tags;

    std::vector<TagText> changed = tags_->GetTexts(ideals);
    std::ranges::sort(changed);
    std::vector<TagText> result;
    result.reserve(tags.size());
    std::merge(std::move_iterator(kept.begin()), std::move_iterator(kept.end()), std::move_iterator(changed.begin()),
               std::move_iterator(changed.end()), std::back_inserter(result));
    return TagSet(std::move(result));
}

std::vector<std::string> SiblingGroups::GetAll(std::string_view tag) const {
    uint32_t number = members_.empty() ? TagIndex::NONE : tags_->Find(tag);
    if (number == TagIndex::NONE) return {std::string(tag)};

    std::vector<std::string> result;
    uint32_t ideal = members_[number].ideal;
    for (uint32_t member = members_[ideal].next; member != ideal; member = members_[member].next) {
        result.push_back(tags_->GetText(member).str());
    }
    result.push_back(tags_->GetText(ideal).str());
    return result;
}

void SiblingGroups::FindSiblingsOf(const std::function<bool(std::string_view)>& test,
                                   std::vector<Match>& matches) const {
    for (uint32_t ideal = 0; ideal < members_.size(); ++ideal) {
        if (members_[ideal].ideal != ideal || members_[ideal].next == ideal) continue;
        bool any_passes = false;
        uint32_t member = ideal;
        do {
            Match& match = matches[member];
            if (match == Match::UNKNOWN) match = test(tags_->GetText(member)) ? Match::PASSES : Match::FAILS;
            any_passes |= match == Match::PASSES;
            member = members_[member].next;
        } while (member != ideal);
        if (!any_passes) continue;
        do {
            if (matches[member] == Match::FAILS) matches[member] = Match::HAS_PASSING_SIBLING;
            member = members_[member].next;
        } while (member != ideal);
    }
}

SiblingMaps::SiblingMaps(const ServiceKeysToStatusesToPairs& rows, const std::vector<ServiceKey>& local_services,
                         const std::vector<ServiceKey>& repositories) {
    std::map<ServiceKey, SiblingGroups::NumberPairs> services;
    for (const auto& [service_key, statuses_to_pairs] : rows) {
        SiblingGroups::NumberPairs& pairs = services[service_key];
        for (const TagPair* pair : GetCurrentAndPending(statuses_to_pairs)) {
            pairs.emplace_back(tags_.Add(pair->first), tags_.Add(pair->second));
        }
    }

    std::vector<const SiblingGroups::NumberPairs*> combined;
    for (const ServiceKey& service_key : local_services) {
        if (auto found = services.find(service_key); found != services.end()) combined.push_back(&found->second);
    }
    SiblingGroups::NumberPairs of_repositories;
    auto less = [this](const auto& a, const auto& b) {
        auto get_texts = [this](const auto& pair) {
            return std::pair(tags_.GetText(pair.first).view(), tags_.GetText(pair.second).view());
        };
        return a != b && get_texts(a) < get_texts(b);
    };
    for (const ServiceKey& service_key : repositories) {
        auto found = services.find(service_key);
        if (found == services.end()) continue;
        SiblingGroups::NumberPairs both;
        std::ranges::set_union(of_repositories, found->second, std::back_inserter(both), less);
        of_repositories = std::move(both);
    }
    combined.push_back(&of_repositories);

    for (const auto& [service_key, pairs] : services) {
        if (!pairs.empty()) services_.emplace(service_key, SiblingGroups(tags_, {&pairs}));
    }
    services_.insert_or_assign(COMBINED_TAG_SERVICE_KEY, SiblingGroups(tags_, combined));
}

const SiblingGroups& SiblingMaps::Get(const ServiceKey& service_key) const {
    auto found = services_.find(service_key);
    return found == services_.end() ? none_ : found->second;
}

std::vector<const SiblingGroups*> SiblingMaps::GetForSearches(const ServiceKey& service_key) const {
    // Those of a single service are those of all.
    if (service_key != COMBINED_TAG_SERVICE_KEY || services_.size() <= 2) return {&Get(service_key)};
    std::vector<const SiblingGroups*> groups;
    for (const auto& [key, of_service] : services_) groups.push_back(&of_service);
    return groups;
}

std::vector<std::string> SiblingMaps::GetSiblingsOf(const std::vector<const SiblingGroups*>& groups,
                                                    const std::function<bool(std::string_view)>& test) const {
    using Match = SiblingGroups::Match;
    std::vector<Match> matches(tags_.size(), Match::UNKNOWN);
    for (const SiblingGroups* of_service : groups) of_service->FindSiblingsOf(test, matches);
    std::vector<std::string> result;
    for (uint32_t tag = 0; tag < matches.size(); ++tag) {
        if (matches[tag] == Match::HAS_PASSING_SIBLING) result.push_back(tags_.GetText(tag).str());
    }
    return result;
}

}  // namespace tarvel::client

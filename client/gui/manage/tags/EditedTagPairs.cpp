#include "client/gui/manage/tags/EditedTagPairs.h"

#include <algorithm>

namespace tarvel::client {

EditedTagPairs::EditedTagPairs(StatusesToPairs loaded)
    : current_(std::make_shared<std::set<TagPair>>(std::move(loaded[CONTENT_STATUS_CURRENT]))) {
    current_by_right_.reserve(current_->size());
    for (const TagPair& pair : *current_) current_by_right_.push_back(&pair);
    std::ranges::sort(current_by_right_, {}, &TagPair::second);
    for (const TagPair& pair : loaded[CONTENT_STATUS_PENDING]) loaded_pending_[pair];
    for (const TagPair& pair : loaded[CONTENT_STATUS_PETITIONED]) loaded_petitioned_[pair];
    DropChanges();
}

void EditedTagPairs::DropChanges() {
    pending_ = loaded_pending_;
    petitioned_ = loaded_petitioned_;
}

std::optional<ContentStatus> EditedTagPairs::GetStatus(const TagPair& pair) const {
    if (pending_.contains(pair)) return CONTENT_STATUS_PENDING;
    if (petitioned_.contains(pair)) return CONTENT_STATUS_PETITIONED;
    if (current_->contains(pair)) return CONTENT_STATUS_CURRENT;
    return std::nullopt;
}

std::vector<std::string> EditedTagPairs::GetLivePartners(const std::string& left) const {
    std::vector<std::string> partners;
    const TagPair start{left, ""};
    for (auto at = pending_.lower_bound(start); at != pending_.end() && at->first.first == left; ++at) {
        if (!petitioned_.contains(at->first)) partners.push_back(at->first.second);
    }
    for (auto at = current_->lower_bound(start); at != current_->end() && at->first == left; ++at) {
        if (!petitioned_.contains(*at) && !pending_.contains(*at)) partners.push_back(at->second);
    }
    return partners;
}

std::vector<TagPair> EditedTagPairs::Find(const std::set<std::string>& tags) const {
    std::vector<TagPair> found;
    for (const PairsToReasons* changes : {&pending_, &petitioned_}) {
        for (const auto& [pair, reason] : *changes) {
            if (tags.empty() || tags.contains(pair.first) || tags.contains(pair.second)) found.push_back(pair);
        }
    }
    for (const std::string& tag : tags) {
        for (auto at = current_->lower_bound({tag, ""}); at != current_->end() && at->first == tag; ++at)
            found.push_back(*at);
        for (const TagPair* pair : std::ranges::equal_range(current_by_right_, tag, {}, &TagPair::second))
            found.push_back(*pair);
    }
    return found;
}

std::vector<TagPair> EditedTagPairs::GetAll() const {
    std::vector<TagPair> all = Find({});
    all.insert(all.end(), current_->begin(), current_->end());
    return all;
}

std::vector<ContentUpdate> EditedTagPairs::GetContentUpdates(ContentType content_type, bool is_local) const {
    std::vector<ContentUpdate> updates;
    const auto append = [&](ContentUpdateAction action, const PairsToReasons& pairs, const PairsToReasons& except) {
        for (const auto& [pair, reason] : pairs) {
            if (!except.contains(pair))
                updates.emplace_back(content_type, action, TagPairRow{pair.first, pair.second}, reason);
        }
    };
    append(CONTENT_UPDATE_RESCIND_PEND, loaded_pending_, pending_);
    append(CONTENT_UPDATE_RESCIND_PETITION, loaded_petitioned_, petitioned_);
    if (is_local) {
        append(CONTENT_UPDATE_DELETE, petitioned_, {});
        append(CONTENT_UPDATE_ADD, pending_, {});
    } else {
        append(CONTENT_UPDATE_PEND, pending_, loaded_pending_);
        append(CONTENT_UPDATE_PETITION, petitioned_, loaded_petitioned_);
    }
    return updates;
}

}  // namespace tarvel::client

#include "client/core/tags/TagSet.h"

#include <algorithm>
#include <iterator>

namespace tarvel::client {

TagSet::TagSet(std::vector<TagText> tags) : tags_(std::move(tags)) {
    if (!std::is_sorted(tags_.begin(), tags_.end())) std::sort(tags_.begin(), tags_.end());
    tags_.erase(std::unique(tags_.begin(), tags_.end()), tags_.end());
    tags_.shrink_to_fit();
}

TagSet::TagSet(std::initializer_list<std::string_view> tags) : TagSet(std::vector<TagText>(tags.begin(), tags.end())) {}

TagSet::const_iterator TagSet::lower_bound(std::string_view tag) const {
    return std::lower_bound(tags_.begin(), tags_.end(), tag);
}

bool TagSet::contains(std::string_view tag) const {
    auto at = lower_bound(tag);
    return at != tags_.end() && *at == tag;
}

bool TagSet::insert(TagText tag) {
    auto at = lower_bound(tag);
    if (at != tags_.end() && *at == tag) return false;
    tags_.insert(at, std::move(tag));
    return true;
}

bool TagSet::erase(std::string_view tag) {
    auto at = lower_bound(tag);
    if (at == tags_.end() || *at != tag) return false;
    tags_.erase(at);
    return true;
}

TagSet Union(const TagSet& a, const TagSet& b) {
    if (a.empty()) return b;
    if (b.empty()) return a;
    TagSet result;
    result.tags_.reserve(a.size() + b.size());
    std::set_union(a.tags_.begin(), a.tags_.end(), b.tags_.begin(), b.tags_.end(), std::back_inserter(result.tags_));
    result.tags_.shrink_to_fit();
    return result;
}

}  // namespace tarvel::client

#include "client/media/TagSet.h"

namespace tarvel::client {

namespace {

struct Less {
    bool operator()(const TagText& a, const TagText& b) const { return *a < *b; }
    bool operator()(const TagText& a, std::string_view b) const { return *a < b; }
};

std::vector<TagText> MakeTexts(std::initializer_list<std::string_view> tags) {
    std::vector<TagText> texts;
    texts.reserve(tags.size());
    for (std::string_view tag : tags) texts.push_back(std::make_shared<const std::string>(tag));
    return texts;
}

}  // namespace

TagSet::TagSet(std::vector<TagText> tags) : tags_(std::move(tags)) {
    std::sort(tags_.begin(), tags_.end(), Less());
    auto equal = [](const TagText& a, const TagText& b) { return *a == *b; };
    tags_.erase(std::unique(tags_.begin(), tags_.end(), equal), tags_.end());
    tags_.shrink_to_fit();
}

TagSet::TagSet(std::initializer_list<std::string_view> tags) : TagSet(MakeTexts(tags)) {}

bool TagSet::contains(std::string_view tag) const {
    auto at = std::lower_bound(tags_.begin(), tags_.end(), tag, Less());
    return at != tags_.end() && **at == tag;
}

bool TagSet::insert(TagText tag) {
    auto at = std::lower_bound(tags_.begin(), tags_.end(), std::string_view(*tag), Less());
    if (at != tags_.end() && **at == *tag) return false;
    tags_.insert(at, std::move(tag));
    return true;
}

bool TagSet::erase(std::string_view tag) {
    auto at = std::lower_bound(tags_.begin(), tags_.end(), tag, Less());
    if (at == tags_.end() || **at != tag) return false;
    tags_.erase(at);
    return true;
}

TagSet Union(const TagSet& a, const TagSet& b) {
    if (a.empty()) return b;
    if (b.empty()) return a;
    TagSet result;
    result.tags_.reserve(a.size() + b.size());
    std::set_union(a.tags_.begin(), a.tags_.end(), b.tags_.begin(), b.tags_.end(), std::back_inserter(result.tags_),
                   Less());
    return result;
}

}  // namespace tarvel::client

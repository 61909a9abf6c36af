#pragma once

#include <array>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "client/core/tags/TagText.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

// A sorted set of tags in little memory: files have few tags each, but there are many files.
class TagSet {
public:
    using value_type = TagText;
    using const_iterator = std::vector<TagText>::const_iterator;

    TagSet() = default;
    explicit TagSet(std::vector<TagText> tags);  // in any order, repeats allowed
    TagSet(std::initializer_list<std::string_view> tags);

    const_iterator begin() const { return tags_.begin(); }
    const_iterator end() const { return tags_.end(); }
    size_t size() const { return tags_.size(); }
    bool empty() const { return tags_.empty(); }
    bool contains(std::string_view tag) const;
    const_iterator lower_bound(std::string_view tag) const;

    // Both return whether anything changed.
    bool insert(TagText tag);
    bool erase(std::string_view tag);

    friend TagSet Union(const TagSet& a, const TagSet& b);
    auto operator<=>(const TagSet&) const = default;

private:
    std::vector<TagText> tags_;
};

// Tags by their status on a service.
struct StatusesToTags {
    std::array<TagSet, 4> tags;  // by ContentStatus

    TagSet& operator[](ContentStatus status) { return tags[static_cast<size_t>(status)]; }
    const TagSet& operator[](ContentStatus status) const { return tags[static_cast<size_t>(status)]; }
    bool operator==(const StatusesToTags&) const = default;
};

}  // namespace tarvel::client

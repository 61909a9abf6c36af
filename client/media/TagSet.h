#pragma once

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tarvel::client {

// The text of a tag, kept once for all records that have it.
using TagText = std::shared_ptr<const std::string>;

// A sorted set of tags in little memory: files have few tags each, but there are many files.
class TagSet {
public:
    class Iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = std::string;
        using difference_type = std::ptrdiff_t;
        using pointer = const std::string*;
        using reference = const std::string&;

        Iterator() = default;
        explicit Iterator(std::vector<TagText>::const_iterator at) : at_(at) {}
        reference operator*() const { return **at_; }
        pointer operator->() const { return at_->get(); }
        Iterator& operator++() {
            ++at_;
            return *this;
        }
        Iterator operator++(int) { return Iterator(at_++); }
        bool operator==(const Iterator&) const = default;

    private:
        std::vector<TagText>::const_iterator at_;
    };

    TagSet() = default;
    explicit TagSet(std::vector<TagText> tags);  // in any order, repeats allowed
    TagSet(std::initializer_list<std::string_view> tags);

    Iterator begin() const { return Iterator(tags_.begin()); }
    Iterator end() const { return Iterator(tags_.end()); }
    size_t size() const { return tags_.size(); }
    bool empty() const { return tags_.empty(); }
    bool contains(std::string_view tag) const;
    const std::vector<TagText>& GetTexts() const { return tags_; }

    // Both return whether anything changed.
    bool insert(TagText tag);
    bool erase(std::string_view tag);

    friend TagSet Union(const TagSet& a, const TagSet& b);
    friend bool operator==(const TagSet& a, const TagSet& b) {
        return std::equal(a.begin(), a.end(), b.begin(), b.end());
    }

private:
    std::vector<TagText> tags_;
};

}  // namespace tarvel::client

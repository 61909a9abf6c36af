#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "client/core/tags/TagSet.h"
#include "client/core/tags/TagText.h"

namespace tarvel::client {

// Numbers tags from 0 upwards, so that data about them can be kept in vectors. One thread fills it; afterwards any
// thread may read it.
class TagIndex {
public:
    static constexpr uint32_t NONE = UINT32_MAX;

    uint32_t Add(const TagText& tag);  // its number; the next one for a new tag
    uint32_t Add(std::string_view tag);

    uint32_t Find(std::string_view tag) const;  // NONE for an unknown one
    std::vector<uint32_t> FindAll(const TagSet& tags) const;
    const TagText& GetText(uint32_t number) const { return texts_[number]; }
    std::vector<TagText> GetTexts(const std::vector<uint32_t>& numbers) const;
    uint32_t size() const { return static_cast<uint32_t>(texts_.size()); }

private:
    struct Slot {
        uint32_t hash;
        uint32_t number = NONE;
    };

    // The tag's slot, or the free one where it belongs.
    size_t FindSlot(std::string_view tag, uint32_t hash) const;
    template <class Tag>
    uint32_t DoAdd(const Tag& tag);
    void Grow();

    std::vector<TagText> texts_;
    std::vector<Slot> slots_;  // a hash table; its size is a power of two, and at most half of it is in use
};

}  // namespace tarvel::client

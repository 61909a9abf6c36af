#include "client/core/tags/TagIndex.h"

#include <algorithm>
#include <functional>

namespace tarvel::client {

namespace {

uint32_t GetHash(std::string_view tag) {
    return static_cast<uint32_t>(std::hash<std::string_view>()(tag));
}

}  // namespace

uint32_t TagIndex::Add(const TagText& tag) {
    return DoAdd(tag);
}

uint32_t TagIndex::Add(std::string_view tag) {
    return DoAdd(tag);
}

uint32_t TagIndex::Find(std::string_view tag) const {
    return slots_.empty() ? NONE : slots_[FindSlot(tag, GetHash(tag))].number;
}

// In a large index each look-up waits for memory several times. Asking for all of it ahead makes them wait together.
std::vector<uint32_t> TagIndex::FindAll(const TagSet& tags) const {
    std::vector<uint32_t> result(tags.size(), NONE);
    if (slots_.empty()) return result;
    std::vector<uint32_t> hashes;
    hashes.reserve(tags.size());
    size_t mask = slots_.size() - 1;
    for (const TagText& tag : tags) {
        hashes.push_back(GetHash(tag));
        __builtin_prefetch(&slots_[hashes.back() & mask]);
    }
    for (uint32_t hash : hashes) {
        const Slot& slot = slots_[hash & mask];
        if (slot.hash == hash && slot.number != NONE) __builtin_prefetch(&texts_[slot.number]);
    }
    for (uint32_t hash : hashes) {
        const Slot& slot = slots_[hash & mask];
        if (slot.hash == hash && slot.number != NONE) __builtin_prefetch(texts_[slot.number].view().data());
    }
    size_t i = 0;
    for (const TagText& tag : tags) {
        result[i] = slots_[FindSlot(tag, hashes[i])].number;
        ++i;
    }
    return result;
}

std::vector<TagText> TagIndex::GetTexts(const std::vector<uint32_t>& numbers) const {
    for (uint32_t number : numbers) __builtin_prefetch(&texts_[number]);
    for (uint32_t number : numbers) __builtin_prefetch(texts_[number].view().data());
    std::vector<TagText> result;
    result.reserve(numbers.size());
    for (uint32_t number : numbers) result.push_back(texts_[number]);
    return result;
}

size_t TagIndex::FindSlot(std::string_view tag, uint32_t hash) const {
    size_t mask = slots_.size() - 1;
    for (size_t at = hash & mask;; at = (at + 1) & mask) {
        const Slot& slot = slots_[at];
        if (slot.number == NONE || (slot.hash == hash && texts_[slot.number] == tag)) return at;
    }
}

template <class Tag>
uint32_t TagIndex::DoAdd(const Tag& tag) {
    if (texts_.size() * 2 >= slots_.size()) Grow();
    uint32_t hash = GetHash(tag);
    Slot& slot = slots_[FindSlot(tag, hash)];
    if (slot.number == NONE) {
        slot = {hash, size()};
        texts_.emplace_back(tag);
    }
    return slot.number;
}

void TagIndex::Grow() {
    std::vector<Slot> old(std::max<size_t>(16, slots_.size() * 2));
    old.swap(slots_);
    size_t mask = slots_.size() - 1;
    for (const Slot& slot : old) {
        if (slot.number == NONE) continue;
        size_t at = slot.hash & mask;
        while (slots_[at].number != NONE) at = (at + 1) & mask;
        slots_[at] = slot;
    }
}

}  // namespace tarvel::client

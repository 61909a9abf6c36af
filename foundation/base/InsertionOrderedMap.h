#pragma once

#include <functional>
#include <list>
#include <unordered_map>
#include <utility>

namespace tarvel {

// A map that keeps its entries in the order in which their keys were first set, with quick look-up. Replacing a value
// keeps the entry's place. References to entries stay valid until the entry is erased.
template <class Key, class Value, class Hash = std::hash<Key>>
class InsertionOrderedMap {
public:
    using Entry = std::pair<const Key, Value>;
    using const_iterator = typename std::list<Entry>::const_iterator;

    InsertionOrderedMap() = default;
    InsertionOrderedMap(const InsertionOrderedMap& other) {
        for (const auto& [key, value] : other) Set(key, value);
    }
    InsertionOrderedMap(InsertionOrderedMap&&) noexcept = default;
    InsertionOrderedMap& operator=(InsertionOrderedMap other) noexcept {
        entries_.swap(other.entries_);
        index_.swap(other.index_);
        return *this;
    }

    const_iterator begin() const { return entries_.begin(); }
    const_iterator end() const { return entries_.end(); }
    size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }

    // Returns null for a missing key.
    const Value* Find(const Key& key) const {
        auto found = index_.find(&key);
        return found == index_.end() ? nullptr : &found->second->second;
    }

    void Set(Key key, Value value) {
        if (auto found = index_.find(&key); found != index_.end()) {
            found->second->second = std::move(value);
            return;
        }
        entries_.emplace_back(std::move(key), std::move(value));
        auto entry = std::prev(entries_.end());
        index_.emplace(&entry->first, entry);
    }

    bool Erase(const Key& key) {
        auto found = index_.find(&key);
        if (found == index_.end()) return false;
        auto entry = found->second;
        index_.erase(found);
        entries_.erase(entry);
        return true;
    }

    void Clear() {
        index_.clear();
        entries_.clear();
    }

private:
    struct HashTarget {
        size_t operator()(const Key* key) const { return Hash()(*key); }
    };
    struct EqualTarget {
        bool operator()(const Key* a, const Key* b) const { return *a == *b; }
    };

    std::list<Entry> entries_;
    std::unordered_map<const Key*, typename std::list<Entry>::iterator, HashTarget, EqualTarget> index_;
};

}  // namespace tarvel

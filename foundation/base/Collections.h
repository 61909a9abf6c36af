#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "foundation/base/Clock.h"

namespace tarvel {

// ---- maps, lists and sets

// Each key with all its values, in the order given.
template <class Key, class Value>
std::map<Key, std::vector<Value>> BuildKeyToListDict(const std::vector<std::pair<Key, Value>>& pairs) {
    std::map<Key, std::vector<Value>> result;
    for (const auto& [key, value] : pairs) result[key].push_back(value);
    return result;
}

template <class Key, class Value>
std::map<Key, std::set<Value>> BuildKeyToSetDict(const std::vector<std::pair<Key, Value>>& pairs) {
    std::map<Key, std::set<Value>> result;
    for (const auto& [key, value] : pairs) result[key].insert(value);
    return result;
}

// Without repeats; the first of each stays where it was.
template <class Item>
std::vector<Item> DedupeList(std::vector<Item> items) {
    std::unordered_set<Item> seen;
    std::erase_if(items, [&seen](const Item& item) { return !seen.insert(item).second; });
    return items;
}

// What all sets (std::set or std::unordered_set) have in common. Begins with the smallest and stops as soon as nothing
// is left. No sets have nothing in common.
template <class Set>
Set IntelligentMassIntersect(const std::vector<Set>& sets) {
    if (sets.empty()) return {};
    const Set& smallest =
        *std::min_element(sets.begin(), sets.end(), [](const Set& a, const Set& b) { return a.size() < b.size(); });
    Set result = smallest;
    for (const Set& set : sets) {
        if (result.empty()) break;
        if (&set != &smallest) std::erase_if(result, [&set](const auto& item) { return !set.contains(item); });
    }
    return result;
}

// The items of all collections, each once.
template <class Collection>
std::set<typename Collection::value_type> MassUnion(const std::vector<Collection>& collections) {
    std::set<typename Collection::value_type> result;
    for (const Collection& collection : collections) result.insert(collection.begin(), collection.end());
    return result;
}

// "(1,2,3)", for SQL.
template <class Ids>
std::string SplayListForDB(const Ids& ids) {
    std::string result = "(";
    for (const auto& id : ids) {
        if (result.size() > 1) result += ',';
        result += std::to_string(id);
    }
    return result + ")";
}

// "00", "01", ... "ff": the folders of the file stores.
inline const std::array<std::string, 256>& IterateHexPrefixes() {
    static const auto prefixes = [] {
        constexpr char digits[] = "0123456789abcdef";
        std::array<std::string, 256> result;
        for (size_t i = 0; i < result.size(); ++i) result[i] = {digits[i / 16], digits[i % 16]};
        return result;
    }();
    return prefixes;
}

// ---- chunks

// The next n items, or what is left of them; moves the position on.
template <class Iterator, class End>
auto PullNFromIterator(Iterator& position, const End& end, size_t n) {
    std::vector<typename std::iterator_traits<Iterator>::value_type> items;
    for (; items.size() < n && position != end; ++position) items.push_back(*position);
    return items;
}

// Lists of n items in order; the last may be shorter.
template <class Items>
auto SplitListIntoChunks(const Items& items, size_t n) {
    std::vector<std::vector<typename Items::value_type>> chunks;
    auto position = items.begin();
    while (position != items.end()) chunks.push_back(PullNFromIterator(position, items.end(), std::max<size_t>(n, 1)));
    return chunks;
}

// A list that is worked through bit by bit, perhaps over several calls: it keeps its place. A copy shares the items,
// and has a place of its own.
template <class Item>
class ItemSource {
public:
    using Chunk = std::vector<Item>;

    explicit ItemSource(std::vector<Item> items) : items_(std::make_shared<const Chunk>(std::move(items))) {}

    Chunk Pull(size_t n) {
        size_t count = std::min(n, items_->size() - position_);
        auto first = items_->begin() + static_cast<std::ptrdiff_t>(position_);
        position_ += count;
        return {first, first + static_cast<std::ptrdiff_t>(count)};
    }
    bool IsFinished() const { return position_ == items_->size(); }

private:
    std::shared_ptr<const Chunk> items_;
    size_t position_ = 0;
};

// The same for rows of a tag with its hashes (or the ids of both), where the hashes are what counts as items: a long
// row comes in pieces, and short ones together.
template <class Tag, class Hash>
class MappingSource {
public:
    using Row = std::pair<Tag, std::vector<Hash>>;
    using Chunk = std::vector<Row>;

    explicit MappingSource(std::vector<Row> rows) : rows_(std::make_shared<const Chunk>(std::move(rows))) {
        SkipFinishedRows();
    }

    Chunk Pull(size_t n) {
        Chunk chunk;
        while (n > 0 && !IsFinished()) {
            const auto& [tag, hashes] = (*rows_)[row_];
            size_t count = std::min(n, hashes.size() - offset_);
            auto first = hashes.begin() + static_cast<std::ptrdiff_t>(offset_);
            chunk.emplace_back(tag, std::vector<Hash>(first, first + static_cast<std::ptrdiff_t>(count)));
            offset_ += count;
            n -= count;
            SkipFinishedRows();
        }
        return chunk;
    }
    bool IsFinished() const { return row_ == rows_->size(); }

private:
    void SkipFinishedRows() {
        for (; row_ < rows_->size() && offset_ == (*rows_)[row_].second.size(); ++row_) offset_ = 0;
    }

    std::shared_ptr<const Chunk> rows_;
    size_t row_ = 0;
    size_t offset_ = 0;  // in the row's hashes
};

// Chunks for a loop that should end near a time on the precise clock. It times the loop's body, and sizes each chunk by
// the rate of the last one: at most four times as large, and single items once the time is up. The loop itself decides
// when to stop; the source then goes on from there.
//
//     for (auto& rows : SplitIteratorIntoAutothrottledChunks(source, 50, stop_time)) {
//         Write(rows);
//         if (TimeHasPassedPrecise(stop_time)) break;
//     }
template <class Source>
class AutothrottledChunks {
public:
    struct End {};

    class Iterator {
    public:
        explicit Iterator(AutothrottledChunks& chunks) : chunks_(&chunks) { chunks_->Next(); }
        typename Source::Chunk& operator*() const { return chunks_->chunk_; }
        Iterator& operator++() {
            chunks_->Adapt();
            chunks_->Next();
            return *this;
        }
        bool operator==(End) const { return chunks_->chunk_.empty(); }

    private:
        AutothrottledChunks* chunks_;
    };

    AutothrottledChunks(Source& source, size_t starting_n, double stop_time)
        : source_(source), n_(std::max<size_t>(starting_n, 1)), stop_time_(stop_time) {}

    Iterator begin() { return Iterator(*this); }
    End end() const { return {}; }

private:
    void Next() {
        chunk_ = source_.Pull(n_);
        handed_out_ = GetNowPrecise();
    }

    void Adapt() {
        double now = GetNowPrecise();
        double worked = now - handed_out_;
        double left = stop_time_ - now;
        if (left < 0) {
            n_ = 1;
            return;
        }
        double fitting = worked > 0 ? static_cast<double>(n_) / worked * left : 4.0 * static_cast<double>(n_);
        n_ = std::max<size_t>(1, static_cast<size_t>(std::min(fitting, 4.0 * static_cast<double>(n_))));
    }

    Source& source_;
    typename Source::Chunk chunk_;
    size_t n_;
    double stop_time_;
    double handed_out_ = 0;
};

template <class Item>
auto SplitIteratorIntoAutothrottledChunks(ItemSource<Item>& source, size_t starting_n, double stop_time) {
    return AutothrottledChunks<ItemSource<Item>>(source, starting_n, stop_time);
}

template <class Tag, class Hash>
auto SplitMappingIteratorIntoAutothrottledChunks(MappingSource<Tag, Hash>& source, size_t starting_n,
                                                 double stop_time) {
    return AutothrottledChunks<MappingSource<Tag, Hash>>(source, starting_n, stop_time);
}

}  // namespace tarvel

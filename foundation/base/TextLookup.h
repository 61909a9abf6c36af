#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>
#include <utility>

namespace tarvel {

// The display texts of an enumeration. A value without a text (contains tells) reads as "unknown".
template <class Key, size_t N>
struct TextLookup {
    std::array<std::pair<Key, const char*>, N> entries;

    constexpr bool contains(Key key) const { return Find(key) != nullptr; }
    constexpr const char* operator[](Key key) const {
        const char* text = Find(key);
        return text ? text : "unknown";
    }
    constexpr auto begin() const { return entries.begin(); }
    constexpr auto end() const { return entries.end(); }

private:
    constexpr const char* Find(Key key) const {
        for (const auto& [candidate, text] : entries) {
            if (candidate == key) return text;
        }
        return nullptr;
    }
};

// Whether a group of values, such as LOCAL_SERVICES, has the value.
template <class Group, class Value>
constexpr bool Contains(const Group& group, const Value& value) {
    return std::find(std::begin(group), std::end(group), value) != std::end(group);
}

}  // namespace tarvel

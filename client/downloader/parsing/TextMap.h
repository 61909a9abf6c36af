#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// A small map from string to string that keeps insertion order, also through its stored form, a JSON object. Shared
// definitions are compared by their serialised text, so loading and saving must not reorder their maps.
class TextMap {
public:
    using Entry = std::pair<std::string, std::string>;

    TextMap() = default;
    TextMap(std::initializer_list<Entry> entries) {
        for (const auto& [key, value] : entries) Set(key, value);
    }

    // Returns null for a missing key.
    const std::string* Find(std::string_view key) const {
        auto found = std::ranges::find(entries_, key, &Entry::first);
        return found == entries_.end() ? nullptr : &found->second;
    }

    // An existing key keeps its place.
    void Set(std::string key, std::string value) {
        auto found = std::ranges::find(entries_, key, &Entry::first);
        if (found == entries_.end()) {
            entries_.emplace_back(std::move(key), std::move(value));
        } else {
            found->second = std::move(value);
        }
    }

    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    bool operator==(const TextMap&) const = default;

    JsonValue ToJson() const {
        JsonMap map;
        for (const auto& [key, value] : entries_) map.emplace(key, std::string_view(value));
        return map;
    }
    static TextMap FromJson(const JsonValue& value) {
        TextMap map;
        for (const auto& member : AsMap(value)) map.entries_.emplace_back(member.key(), AsText(member.value()));
        return map;
    }

private:
    std::vector<Entry> entries_;
};

}  // namespace tarvel::client

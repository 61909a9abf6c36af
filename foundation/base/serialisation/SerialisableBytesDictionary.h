#pragma once

#include <variant>
#include <vector>

#include "foundation/base/InsertionOrderedMap.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel {

// A map from bytes or integers to bytes, lists of bytes, or no value, in insertion order: keys of objects that stand
// for, or belong to, other keys. It has no lock: its owner guards it.
class SerialisableBytesDictionary : public Serialisable<SerialisableBytesDictionary, SERIALISABLE_TYPE_BYTES_DICT, 1> {
public:
    using Key = std::variant<int64_t, Bytes>;
    using Value = std::variant<std::monostate, Bytes, std::vector<Bytes>>;

    // Get<Bytes>(key), Get<std::vector<Bytes>>(key), Get<std::optional<Bytes>>(key). Throws SerialisationException when
    // the key is missing or its value is of another kind.
    template <class T>
    T Get(const Key& key) const {
        return Convert<T>(GetValue(key));
    }

    void Set(Key key, Value value) { items_.Set(std::move(key), std::move(value)); }
    void Set(Key key, std::nullopt_t) { items_.Set(std::move(key), Value()); }

    // All entries as an ordinary map, such as ToMap<Bytes, std::optional<Bytes>>().
    template <class K, class V>
    std::map<K, V> ToMap() const {
        std::map<K, V> result;
        for (const auto& [key, value] : items_) result.emplace(Convert<K>(key), Convert<V>(value));
        return result;
    }

    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }
    size_t size() const { return items_.size(); }
    bool empty() const { return items_.empty(); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    const Value& GetValue(const Key& key) const;

    template <class T, class Variant>
    static T Convert(const Variant& value) {
        if constexpr (std::is_same_v<T, std::optional<Bytes>>) {
            if (value.index() == 0) return std::nullopt;
            return Convert<Bytes>(value);
        } else {
            if (const T* result = std::get_if<T>(&value)) return *result;
            throw SerialisationException("A dictionary of bytes holds another kind of value!");
        }
    }

    InsertionOrderedMap<Key, Value> items_;
};

}  // namespace tarvel

#pragma once

#include <cstddef>
#include <initializer_list>
#include <utility>

#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// The list of fields that an older version stored, while a version step edits it. A list that is too short is a
// SerialisationException.
class StoredFields {
public:
    explicit StoredFields(JsonValue info) {
        AsList(info);
        fields_ = std::move(info.get_array());
    }

    JsonValue& operator[](size_t index) { return *GetPosition(index, 1); }

    void Insert(size_t index, JsonValue field) { fields_.insert(GetPosition(index, 0), std::move(field)); }
    void Append(JsonValue field) { fields_.push_back(std::move(field)); }
    void Erase(size_t index, size_t count = 1) {
        auto first = GetPosition(index, count);
        fields_.erase(first, first + count);
    }
    JsonValue Take(size_t index) {
        JsonValue field = std::move((*this)[index]);
        Erase(index);
        return field;
    }

    // The result of the version step.
    std::pair<int, JsonValue> AsVersion(int version) { return {version, JsonValue(std::move(fields_))}; }

private:
    JsonList::iterator GetPosition(size_t index, size_t count) {
        if (index + count > fields_.size()) throw SerialisationException("A list is too short!");
        return fields_.begin() + index;
    }

    JsonList fields_;
};

// Like ToJsonList, but moves the values that are JSON already. Use it where a list holds a whole queue, which
// ToJsonList would copy.
template <class... T>
JsonValue ToStoredFields(T&&... values) {
    JsonList list;
    list.reserve(sizeof...(T));
    auto add = [&list]<class Value>(Value&& value) {
        if constexpr (std::is_same_v<Value, JsonValue>) {
            list.push_back(std::forward<Value>(value));
        } else {
            list.push_back(ToJson(value));
        }
    };
    (add(std::forward<T>(values)), ...);
    return list;
}

}  // namespace tarvel::client

#pragma once

#include <vector>

#include "foundation/base/serialisation/Serialisable.h"

// Helpers for serialisable objects that their owners hold by value.

namespace tarvel {

// Lets ToJson and FromJson write and read a T as its tuple:
//
//     template <> struct tarvel::JsonTraits<StringMatch> : StoredByValue<StringMatch> {};
template <class T>
struct StoredByValue {
    static JsonValue Write(const T& object) { return object.GetSerialisableTuple(); }
    static T Read(const JsonValue& tuple) { return std::move(*CreateFromSerialisableTuple<T>(tuple)); }
};

// The tuple of a SerialisableList that holds these objects or pointers, and the reverse.
template <class T>
JsonValue ToSerialisableListTuple(const std::vector<T>& objects) {
    return ToJsonList(SERIALISABLE_TYPE_LIST, 1, objects);
}

template <class T>
std::vector<T> FromSerialisableListTuple(const JsonValue& tuple) {
    if (FromJson<int>(At(tuple, 0)) != SERIALISABLE_TYPE_LIST) ThrowWrongJsonKind("a list of objects", tuple);
    return FromJson<std::vector<T>>(At(tuple, 2));
}

}  // namespace tarvel

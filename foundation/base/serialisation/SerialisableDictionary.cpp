#include "foundation/base/serialisation/SerialisableDictionary.h"

#include <array>

#include <fmt/format.h>

namespace tarvel {

SerialisableItem::SerialisableItem(SerialisablePtr object) : content_(std::move(object)) {
    if (!std::get<SerialisablePtr>(content_)) throw SerialisationException("There is no object to store!");
}

bool operator==(const SerialisableItem& a, const SerialisableItem& b) {
    if (a.IsObject() != b.IsObject()) return false;
    if (!a.IsObject()) return a.GetData() == b.GetData();
    return a.GetObject() == b.GetObject() || a.GetObject()->DumpToString() == b.GetObject()->DumpToString();
}

size_t SerialisableItem::GetHash() const {
    return IsObject() ? std::hash<std::string>()(GetObject()->DumpToString()) : std::hash<JsonValue>()(GetData());
}

bool SerialisableItem::IsNone() const {
    return !IsObject() && GetData().is_null();
}

const JsonValue& SerialisableItem::GetData() const {
    if (IsObject()) throw SerialisationException("Expected plain data, but there is an object!");
    return std::get<JsonValue>(content_);
}

const SerialisablePtr& SerialisableItem::GetObject() const {
    if (!IsObject()) throw SerialisationException("Expected an object, but there is plain data!");
    return std::get<SerialisablePtr>(content_);
}

void SerialisableDictionary::SetMissing(const SerialisableDictionary& defaults) {
    for (const auto& [key, value] : defaults) {
        if (!items_.Find(key)) items_.Set(key, value);
    }
}

const SerialisableItem& SerialisableDictionary::GetItem(const SerialisableItem& key) const {
    if (const SerialisableItem* item = items_.Find(key)) return *item;
    throw SerialisationException(
        fmt::format("A dictionary lacks the key {}!", key.IsObject() ? "of an object" : DumpJson(key.As<JsonValue>())));
}

// Four lists of [key, value], by which of the two are objects: none, the value, the key, both.
JsonValue SerialisableDictionary::GetSerialisableInfo() const {
    auto write = [](const SerialisableItem& item) {
        return item.IsObject() ? item.As<SerialisableBase>()->GetSerialisableTuple() : item.As<JsonValue>();
    };
    std::array<JsonList, 4> lists;
    for (const auto& [key, value] : items_) {
        size_t list = (key.IsObject() ? 2 : 0) + (value.IsObject() ? 1 : 0);
        JsonList pair;
        pair.reserve(2);
        pair.push_back(write(key));
        pair.push_back(write(value));
        lists[list].push_back(std::move(pair));
    }
    JsonList info;
    info.reserve(lists.size());
    for (JsonList& list : lists) info.push_back(std::move(list));
    return info;
}

void SerialisableDictionary::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    auto read = [](const JsonValue& value, bool is_object) {
        return is_object ? SerialisableItem(CreateFromSerialisableTuple(value)) : SerialisableItem(value);
    };
    if (AsList(info).size() != 4) throw SerialisationException("A dictionary needs four lists!");
    items_.Clear();
    for (size_t list = 0; list < 4; ++list) {
        for (const JsonValue& pair : AsList(At(info, list))) {
            if (AsList(pair).size() != 2) ThrowWrongJsonKind("a pair", pair);
            items_.Set(read(At(pair, 0), list & 2), read(At(pair, 1), list & 1));
        }
    }
}

}  // namespace tarvel

#include "foundation/base/serialisation/SerialisableBytesDictionary.h"

namespace tarvel {

const SerialisableBytesDictionary::Value& SerialisableBytesDictionary::GetValue(const Key& key) const {
    if (const Value* value = items_.Find(key)) return *value;
    throw SerialisationException("A dictionary of bytes lacks a key!");
}

JsonValue SerialisableBytesDictionary::GetSerialisableInfo() const {
    JsonList info;
    info.reserve(items_.size());
    for (const auto& [key, value] : items_) {
        JsonList pair;
        pair.reserve(2);
        pair.push_back(std::visit([](const auto& k) { return ToJson(k); }, key));
        if (const auto* list = std::get_if<std::vector<Bytes>>(&value)) {
            pair.push_back(ToJson(*list));
        } else if (const auto* bytes = std::get_if<Bytes>(&value)) {
            pair.push_back(ToJson(*bytes));
        } else {
            pair.push_back(nullptr);
        }
        info.push_back(std::move(pair));
    }
    return info;
}

void SerialisableBytesDictionary::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    items_.Clear();
    for (const auto& [key, value] : FromJson<std::vector<std::pair<JsonValue, JsonValue>>>(info)) {
        Value read;
        if (value.is_array()) {
            read = FromJson<std::vector<Bytes>>(value);
        } else if (!value.is_null()) {
            read = FromJson<Bytes>(value);
        }
        items_.Set(key.is_string() ? Key(FromJson<Bytes>(key)) : Key(FromJson<int64_t>(key)), std::move(read));
    }
}

}  // namespace tarvel

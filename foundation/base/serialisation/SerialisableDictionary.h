#pragma once

#include <memory>
#include <type_traits>
#include <variant>

#include "foundation/base/InsertionOrderedMap.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel {

// A key or a value of a SerialisableDictionary: plain data or an object.
class SerialisableItem {
public:
    explicit SerialisableItem(JsonValue data) : content_(std::move(data)) {}
    explicit SerialisableItem(SerialisablePtr object);

    // From whatever can be written as plain data, or a pointer to an object. An optional without value is no value.
    template <class T>
    static SerialisableItem From(const T& value) {
        if constexpr (std::is_same_v<T, SerialisableItem>) {
            return value;
        } else if constexpr (std::is_convertible_v<const T&, SerialisablePtr> && !std::is_same_v<T, std::nullptr_t>) {
            return SerialisableItem(SerialisablePtr(value));
        } else if constexpr (IsOptional<T>::value) {
            return value ? From(*value) : SerialisableItem(JsonValue(nullptr));
        } else {
            return SerialisableItem(tarvel::ToJson(value));
        }
    }

    bool IsObject() const { return std::holds_alternative<SerialisablePtr>(content_); }

    // As<int>() converts plain data; As<Credentials>() gives a std::shared_ptr to the object itself, not to a copy.
    // Throws SerialisationException when the item holds something else.
    template <class T>
    auto As() const {
        if constexpr (std::is_base_of_v<SerialisableBase, T>) {
            return ExpectSerialisable<T>(GetObject());
        } else if constexpr (IsObjectPointer<T>::value) {
            return T(ExpectSerialisable<typename T::element_type>(GetObject()));
        } else if constexpr (IsOptional<T>::value) {
            return IsNone() ? T() : T(As<typename T::value_type>());
        } else {
            return FromJson<T>(GetData());
        }
    }

    // Plain data by value, objects by their text.
    friend bool operator==(const SerialisableItem& a, const SerialisableItem& b);
    size_t GetHash() const;

private:
    template <class T>
    struct IsOptional : std::false_type {};
    template <class T>
    struct IsOptional<std::optional<T>> : std::true_type {};
    template <class T>
    struct IsObjectPointer : std::false_type {};
    template <class T>
    struct IsObjectPointer<std::shared_ptr<T>> : std::is_base_of<SerialisableBase, T> {};

    bool IsNone() const;
    const JsonValue& GetData() const;          // throws for an object
    const SerialisablePtr& GetObject() const;  // throws for plain data

    std::variant<JsonValue, SerialisablePtr> content_;
};

}  // namespace tarvel

template <>
struct std::hash<tarvel::SerialisableItem> {
    size_t operator()(const tarvel::SerialisableItem& item) const { return item.GetHash(); }
};

namespace tarvel {

// A map of plain data and objects, in insertion order. Settings of services, accounts and the client live in these.
//
//     dictionary.Set("port", 45871);
//     dictionary.Set("credentials", std::make_shared<Credentials>(...));
//     int port = dictionary.Get<int>("port");
//     std::shared_ptr<Credentials> credentials = dictionary.Get<Credentials>("credentials");
//
// It has no lock: its owner guards it. Copying it copies the plain data and shares the objects; Duplicate() copies
// everything. An object that serves as a key must not be changed meanwhile.
class SerialisableDictionary : public Serialisable<SerialisableDictionary, SERIALISABLE_TYPE_DICTIONARY, 1> {
    using Items = InsertionOrderedMap<SerialisableItem, SerialisableItem>;

public:
    template <class K>
    bool Has(const K& key) const {
        return items_.Find(SerialisableItem::From(key));
    }

    // Throws SerialisationException when the key is missing or its value is of another kind.
    template <class T, class K>
    auto Get(const K& key) const {
        return GetItem(SerialisableItem::From(key)).template As<T>();
    }
    // The same, with a value for a missing key.
    template <class T, class K>
    auto Get(const K& key, std::type_identity_t<decltype(std::declval<SerialisableItem>().As<T>())> fallback) const {
        const SerialisableItem* item = items_.Find(SerialisableItem::From(key));
        return item ? item->As<T>() : std::move(fallback);
    }

    template <class K, class V>
    void Set(const K& key, const V& value) {
        items_.Set(SerialisableItem::From(key), SerialisableItem::From(value));
    }
    // Adds every entry whose key is missing here, so that older stored settings gain newer ones.
    void SetMissing(const SerialisableDictionary& defaults);

    template <class K>
    bool Remove(const K& key) {
        return items_.Erase(SerialisableItem::From(key));
    }
    void Clear() { items_.Clear(); }

    // for (const auto& [key, value] : dictionary) key.As<std::string>(), value.As<int>();
    Items::const_iterator begin() const { return items_.begin(); }
    Items::const_iterator end() const { return items_.end(); }
    size_t size() const { return items_.size(); }
    bool empty() const { return items_.empty(); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    const SerialisableItem& GetItem(const SerialisableItem& key) const;

    Items items_;
};

}  // namespace tarvel

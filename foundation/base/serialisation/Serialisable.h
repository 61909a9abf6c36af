#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "foundation/base/Bytes.h"
#include "foundation/base/serialisation/Json.h"
#include "foundation/base/serialisation/SerialisableTypes.h"

namespace tarvel {

class SerialisableBase;
using SerialisablePtr = std::shared_ptr<SerialisableBase>;

// Base of everything that is stored in a database, sent over the network, exported or copied to the clipboard.
// An object takes three forms: the tuple [type, version, information], its JSON text, and the network bytes (the text
// packed with zlib). The information is plain data; a nested object stands in it as its own tuple.
//
// Write a class so:
//
//     class MediaSort : public Serialisable<MediaSort, SERIALISABLE_TYPE_MEDIA_SORT, 1> {
//     protected:
//         JsonValue GetSerialisableInfo() const override { return ToJsonList(sort_type_, ascending_); }
//         void DoInitialiseFromSerialisableInfo(const JsonValue& info) override {
//             ReadJsonList(info, sort_type_, ascending_);
//         }
//
// and add it to its program's registration function. It must be constructible without arguments; a named class derives
// from SerialisableNamed and must be constructible with its name alone (`using Serialisable::Serialisable;` will do).
// An object with a lock overrides GetSerialisableTuple to hold it around the inherited one.
class SerialisableBase {
public:
    virtual ~SerialisableBase() = default;

    virtual int GetSerialisableType() const = 0;
    virtual int GetSerialisableVersion() const = 0;

    virtual JsonValue GetSerialisableTuple() const;
    std::string DumpToString() const;
    Bytes DumpToNetworkBytes() const;

    // A deep copy that shares nothing with this object. Its type must be registered.
    SerialisablePtr Duplicate() const;
    // A copy that people give to others: without what an object has learned about its owner, if it learns such things.
    virtual SerialisablePtr DuplicateForOthers() const { return Duplicate(); }

    // Fills the object from information of any version up to the current one, step by step. Information of a newer
    // version is read as it stands. Throws SerialisationException when it does not fit.
    void InitialiseFromSerialisableInfo(int version, const JsonValue& info);

protected:
    SerialisableBase() = default;
    SerialisableBase(const SerialisableBase&) = default;
    SerialisableBase& operator=(const SerialisableBase&) = default;

    virtual JsonValue GetSerialisableInfo() const = 0;
    virtual void DoInitialiseFromSerialisableInfo(const JsonValue& info) = 0;

    // One upgrade step: from information of an old version to that of a later one, with the number of that version.
    // Every class above version 1 has a case for each older version.
    virtual std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info);
};

// An object with a name of its own, which stands in its tuple: [type, name, version, information].
class SerialisableBaseNamed : public SerialisableBase {
public:
    explicit SerialisableBaseNamed(std::string name = {}) : name_(std::move(name)) {}

    JsonValue GetSerialisableTuple() const override;

    // Virtual for objects whose lock guards their name.
    virtual std::string GetName() const { return name_; }
    virtual void SetName(std::string name) { name_ = std::move(name); }
    void SetNonDupeName(const std::set<std::string>& taken_names);

protected:
    std::string name_;
};

// ---- reading

// Build an object of whatever type the data names. They throw SerialisationException for data that is no object, and
// for types that the running program did not register.
SerialisablePtr CreateFromSerialisableTuple(const JsonValue& tuple);
SerialisablePtr CreateFromString(std::string_view text);

// Enough for the largest updates of repositories several times over.
struct NetworkBytesLimits {
    size_t max_unpacked_size = size_t{256} << 20;
    JsonLimits json = {.max_values = 20'000'000};
};
SerialisablePtr CreateFromNetworkBytes(const Bytes& bytes, const NetworkBytesLimits& limits = {});

// The same, for a caller that expects one type: any other is a SerialisationException.
template <class T>
std::shared_ptr<T> ExpectSerialisable(SerialisablePtr object) {
    auto result = std::dynamic_pointer_cast<T>(object);
    if (!result) throw SerialisationException("The data holds another kind of object than the one expected!");
    return result;
}
template <class T>
std::shared_ptr<T> CreateFromSerialisableTuple(const JsonValue& tuple) {
    return ExpectSerialisable<T>(CreateFromSerialisableTuple(tuple));
}
template <class T>
std::shared_ptr<T> CreateFromString(std::string_view text) {
    return ExpectSerialisable<T>(CreateFromString(text));
}
template <class T>
std::shared_ptr<T> CreateFromNetworkBytes(const Bytes& bytes, const NetworkBytesLimits& limits = {}) {
    return ExpectSerialisable<T>(CreateFromNetworkBytes(bytes, limits));
}

// ---- packing, for bodies and stored texts that are not objects

Bytes CompressText(std::string_view text);
// Takes zlib data and the older lz4 blocks. Throws SerialisationException for anything else, and beyond the limit.
std::string DecompressText(const Bytes& bytes, size_t max_size = size_t{1} << 30);

// ---- registration

// The program's main (and the main of a test) registers what it can read before any object is read; each library has
// one function that registers all its classes. Static initialisers would vanish from static libraries. A type has one
// class: registering another one for it throws SerialisationException, registering the same again does nothing.
using SerialisableFactory = SerialisablePtr (*)(std::string name);
void RegisterSerialisable(int type, SerialisableFactory factory);

template <class T>
void RegisterSerialisable() {
    RegisterSerialisable(T::SERIALISABLE_TYPE, [](std::string name) -> SerialisablePtr {
        if constexpr (std::is_base_of_v<SerialisableBaseNamed, T>) {
            return std::make_shared<T>(std::move(name));
        } else {
            return std::make_shared<T>();
        }
    });
}

// ---- the usual base of a concrete class

template <class Derived, SerialisableType TYPE, int VERSION, class Base = SerialisableBase>
class Serialisable : public Base {
public:
    static constexpr int SERIALISABLE_TYPE = TYPE;
    static constexpr int SERIALISABLE_VERSION = VERSION;
    static const char* SERIALISABLE_NAME() { return GetSerialisableTypeName(TYPE); }

    using Base::Base;

    int GetSerialisableType() const override { return TYPE; }
    int GetSerialisableVersion() const override { return VERSION; }

    std::shared_ptr<Derived> Duplicate() const { return ExpectSerialisable<Derived>(Base::Duplicate()); }
};

template <class Derived, SerialisableType TYPE, int VERSION>
using SerialisableNamed = Serialisable<Derived, TYPE, VERSION, SerialisableBaseNamed>;

// The name itself, or with the first free number: "name (1)".
std::string GetNonDupeName(const std::string& name, const std::set<std::string>& taken_names);

// Nested objects stand in information as their tuples. One that may be absent is a std::optional<std::shared_ptr<T>>;
// an empty pointer is an error, so that outside data can never put one where an object is expected.
template <class T>
struct JsonTraits<std::shared_ptr<T>, std::enable_if_t<std::is_base_of_v<SerialisableBase, std::remove_const_t<T>>>> {
    static JsonValue Write(const std::shared_ptr<T>& object) {
        if (!object) throw SerialisationException("There is no object to store!");
        return object->GetSerialisableTuple();
    }
    static std::shared_ptr<T> Read(const JsonValue& value) {
        return CreateFromSerialisableTuple<std::remove_const_t<T>>(value);
    }
};

}  // namespace tarvel

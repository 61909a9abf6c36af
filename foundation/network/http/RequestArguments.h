#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "foundation/base/serialisation/SerialisableDictionary.h"

namespace tarvel {

// What the caller of an HTTP path told it, by name: numbers, texts, keys and hashes, and whole objects.
//
//     Bytes hash = arguments.Get<Bytes>("hash");
//     std::optional<int64_t> expires = arguments.GetOptional<int64_t>("expires");
//     bool simple = arguments.GetValue<bool>("simple", true);
//     std::shared_ptr<Petition> petition = arguments.Get<Petition>("petition");
//
// What is missing or of another type is the caller's mistake: all of these throw BadRequestException, which is answered
// with 400 and its text. For one thread at a time.
class ParsedRequestArguments {
public:
    ParsedRequestArguments() = default;
    explicit ParsedRequestArguments(SerialisableDictionary values) : values_(std::move(values)) {}

    bool Has(std::string_view name) const { return values_.Has(name); }

    template <class T>
    auto Get(std::string_view name) const {
        if (!Has(name)) ThrowMissing("It looks like the parameter \"", name);
        return Convert<T>(name);
    }

    template <class T>
    auto GetValue(std::string_view name) const {
        if (!Has(name)) ThrowMissing("The required parameter \"", name);
        return Convert<T>(name);
    }
    template <class T>
    T GetValue(std::string_view name, std::type_identity_t<T> default_value) const {
        return Has(name) ? Convert<T>(name) : std::move(default_value);
    }
    template <class T>
    std::optional<T> GetOptional(std::string_view name) const {
        return Has(name) ? Convert<std::optional<T>>(name) : std::nullopt;
    }

    template <class T>
    void Set(std::string_view name, const T& value) {
        values_.Set(name, value);
    }

private:
    // For a boolean this rejects strings and the integers 0 and 1.
    template <class T>
    auto Convert(std::string_view name) const {
        try {
            if constexpr (std::is_same_v<T, bool>) {
                if (!values_.Get<JsonValue>(name).is_bool()) throw SerialisationException("Not a boolean!");
            }
            return values_.Get<T>(name);
        } catch (const SerialisationException&) {
            ThrowWrongType(name, GetLabel<T>());
        }
    }

    template <class T>
    static constexpr const char* GetLabel() {
        if constexpr (std::is_same_v<T, bool>) {
            return "boolean";
        } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
            return "integer";
        } else if constexpr (std::is_same_v<T, std::string>) {
            return "string";
        } else if constexpr (std::is_same_v<T, Bytes>) {
            return "hex-encoded bytestring";
        } else {
            return GetLabel(static_cast<const T*>(nullptr));
        }
    }
    template <class T>
    static constexpr const char* GetLabel(const std::optional<T>*) {
        return GetLabel<T>();
    }
    template <class T>
    static constexpr const char* GetLabel(const std::vector<T>*) {
        return "list";
    }
    template <class T>
    static constexpr const char* GetLabel(const std::set<T>*) {
        return "list";
    }
    template <class K, class V>
    static constexpr const char* GetLabel(const std::map<K, V>*) {
        return "object/dict";
    }
    static constexpr const char* GetLabel(const void*) { return "unknown!"; }

    [[noreturn]] static void ThrowMissing(const char* opening, std::string_view name);
    [[noreturn]] static void ThrowWrongType(std::string_view name, const char* label);

    SerialisableDictionary values_;
};

// How the text of a parameter in a query is read.
enum class ParameterType {
    INTEGER,
    BYTES,  // hexadecimal
    STRING,
    JSON,
    JSON_BYTE_LIST,  // a JSON list of hexadecimal texts
};

// The parameters that a service knows.
using ParameterTypes = std::map<std::string_view, ParameterType>;

// Reads the query of a URL (what follows the "?"). Parameters that the service does not know, and those that are not
// UTF-8, are left out; of several values the first one counts. Throws BadRequestException for a value that does not
// read as its type.
ParsedRequestArguments ParseRequestGETArgs(std::string_view query, const ParameterTypes& types);

}  // namespace tarvel

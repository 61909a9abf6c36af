#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include <boost/json.hpp>
#include <fmt/format.h>

#include "foundation/base/Bytes.h"
#include "foundation/base/Exceptions.h"

namespace tarvel {

// Plain data: no value, booleans, integers, floats, texts, lists, and maps with text keys in insertion order.
// This is what objects are stored, sent and compared as.
using JsonValue = boost::json::value;
using JsonList = boost::json::array;
using JsonMap = boost::json::object;

// Deeper nesting is neither read nor written.
inline constexpr size_t MAX_JSON_DEPTH = 512;

struct JsonLimits {
    size_t max_depth = MAX_JSON_DEPTH;
    size_t max_size = std::numeric_limits<size_t>::max();  // bytes of text
    size_t max_values =
        std::numeric_limits<size_t>::max();  // each takes up to 50 bytes of memory, however short its text
};

// Reads one JSON text. Floats are read exactly; integers beyond 64 bits become floats; of equal keys the last one
// holds. Half a surrogate pair, which truncated texts of others hold, becomes U+FFFD. Throws SerialisationException for
// anything that is not JSON, not UTF-8, or beyond the limits.
JsonValue ParseJson(std::string_view text, const JsonLimits& limits = {});

// The exact form that is stored, hashed and compared: ", " and ": " as separators, keys in insertion order, all
// characters outside ASCII as lower-case \u escapes (surrogate pairs beyond U+FFFF), floats in the shortest form that
// reads back the same ("1.0", "1e-05", "1e+16"). Bytes that are not UTF-8 become U+FFFD. Throws SerialisationException
// for what could not be read again: an infinite float, NaN, and nesting beyond MAX_JSON_DEPTH.
std::string DumpJson(const JsonValue& value);

// How a C++ type is written as plain data and read back. Reading checks the kind and the range of every value and
// throws SerialisationException when they do not fit: all of this may come from outside.
//
// Known here: integers, floats, bool, enumerations, texts, Bytes (as hexadecimal text), std::optional (no value),
// std::vector, std::set, std::pair, std::tuple (lists), std::map (see below), JsonValue itself. Serialisable.h adds
// shared_ptr to serialisable objects (written as their tuples). A record adds itself by two operations:
//     JsonValue ToJson() const;   static T FromJson(const JsonValue&);
template <class T, class = void>
struct JsonTraits;

template <class T>
JsonValue ToJson(const T& value) {
    return JsonTraits<T>::Write(value);
}

template <class T>
T FromJson(const JsonValue& value) {
    return JsonTraits<T>::Read(value);
}

// A list of the given values: the usual form of an object's information.
template <class... T>
JsonValue ToJsonList(const T&... values) {
    JsonList list;
    list.reserve(sizeof...(T));
    (list.push_back(ToJson(values)), ...);
    return list;
}

// Checked views of a value's kind.
const JsonList& AsList(const JsonValue& value);
const JsonMap& AsMap(const JsonValue& value);
std::string_view AsText(const JsonValue& value);

// The element of a list or map; a missing one is a SerialisationException.
const JsonValue& At(const JsonValue& list, size_t index);
const JsonValue& At(const JsonValue& map, std::string_view key);

// Reads a list into variables, in order. The list must have exactly as many elements.
template <class... T>
void ReadJsonList(const JsonValue& value, T&... variables) {
    const JsonList& list = AsList(value);
    if (list.size() != sizeof...(T)) {
        throw SerialisationException(
            fmt::format("Expected a list of {} elements, not of {}!", sizeof...(T), list.size()));
    }
    size_t index = 0;
    ((variables = FromJson<T>(list[index++])), ...);
}

[[noreturn]] void ThrowWrongJsonKind(const char* wanted, const JsonValue& value,
                                     std::source_location where = std::source_location::current());

// ---- the known types

template <>
struct JsonTraits<JsonValue> {
    static JsonValue Write(const JsonValue& value) { return value; }
    static JsonValue Read(const JsonValue& value) { return value; }
};

template <>
struct JsonTraits<bool> {
    static JsonValue Write(bool value) { return value; }
    // Older records hold 0 and 1.
    static bool Read(const JsonValue& value) {
        if (value.is_bool()) return value.get_bool();
        if (value.is_int64() && (value.get_int64() == 0 || value.get_int64() == 1)) return value.get_int64() == 1;
        ThrowWrongJsonKind("a boolean", value);
    }
};

template <class T>
struct JsonTraits<T, std::enable_if_t<std::is_integral_v<T> && !std::is_same_v<T, bool>>> {
    static JsonValue Write(T value) { return value; }
    static T Read(const JsonValue& value) {
        if (value.is_int64() && std::in_range<T>(value.get_int64())) return static_cast<T>(value.get_int64());
        if (value.is_uint64() && std::in_range<T>(value.get_uint64())) return static_cast<T>(value.get_uint64());
        if (value.is_bool()) return static_cast<T>(value.get_bool());
        ThrowWrongJsonKind("an integer", value);
    }
};

template <class T>
struct JsonTraits<T, std::enable_if_t<std::is_floating_point_v<T>>> {
    static JsonValue Write(T value) { return static_cast<double>(value); }
    static T Read(const JsonValue& value) {
        if (value.is_double()) return static_cast<T>(value.get_double());
        if (value.is_int64()) return static_cast<T>(value.get_int64());
        if (value.is_uint64()) return static_cast<T>(value.get_uint64());
        ThrowWrongJsonKind("a number", value);
    }
};

// The value of an enumeration is not checked against its members: newer versions may have written it. Code that
// switches over one needs a default.
template <class T>
struct JsonTraits<T, std::enable_if_t<std::is_enum_v<T>>> {
    using Number = std::underlying_type_t<T>;
    static JsonValue Write(T value) { return static_cast<Number>(value); }
    static T Read(const JsonValue& value) { return static_cast<T>(FromJson<Number>(value)); }
};

template <>
struct JsonTraits<std::string> {
    static JsonValue Write(const std::string& value) { return JsonValue(std::string_view(value)); }
    static std::string Read(const JsonValue& value) { return std::string(AsText(value)); }
};

template <>
struct JsonTraits<std::string_view> {
    static JsonValue Write(std::string_view value) { return JsonValue(value); }
};

template <>
struct JsonTraits<const char*> {
    static JsonValue Write(const char* value) { return JsonValue(std::string_view(value)); }
};

template <size_t N>
struct JsonTraits<char[N]> {
    static JsonValue Write(const char (&value)[N]) { return JsonValue(std::string_view(value)); }
};

template <>
struct JsonTraits<Bytes> {
    static JsonValue Write(const Bytes& value) { return JsonValue(std::string_view(value.ToHex())); }
    static Bytes Read(const JsonValue& value) { return Bytes::FromHex(AsText(value)); }
};

template <>
struct JsonTraits<std::nullopt_t> {
    static JsonValue Write(std::nullopt_t) { return nullptr; }
};

template <class T>
struct JsonTraits<std::optional<T>> {
    static JsonValue Write(const std::optional<T>& value) { return value ? ToJson(*value) : JsonValue(nullptr); }
    static std::optional<T> Read(const JsonValue& value) {
        if (value.is_null()) return std::nullopt;
        return FromJson<T>(value);
    }
};

template <class T>
struct JsonListTraits {
    static JsonValue Write(const T& values) {
        JsonList list;
        list.reserve(values.size());
        for (const auto& value : values) list.push_back(ToJson(value));
        return list;
    }
    static T Read(const JsonValue& value) {
        const JsonList& list = AsList(value);
        T result;
        if constexpr (requires { result.reserve(list.size()); }) result.reserve(list.size());
        for (const JsonValue& element : list) {
            result.insert(result.end(), FromJson<typename T::value_type>(element));
        }
        return result;
    }
};

template <class T>
struct JsonTraits<std::vector<T>> : JsonListTraits<std::vector<T>> {};
template <class T>
struct JsonTraits<std::set<T>> : JsonListTraits<std::set<T>> {};

template <class A, class B>
struct JsonTraits<std::pair<A, B>> {
    static JsonValue Write(const std::pair<A, B>& value) { return ToJsonList(value.first, value.second); }
    static std::pair<A, B> Read(const JsonValue& value) {
        const JsonList& list = AsList(value);
        if (list.size() != 2) ThrowWrongJsonKind("a pair", value);
        return {FromJson<A>(list[0]), FromJson<B>(list[1])};
    }
};

template <class... T>
struct JsonTraits<std::tuple<T...>> {
    static JsonValue Write(const std::tuple<T...>& value) {
        return std::apply([](const T&... elements) { return ToJsonList(elements...); }, value);
    }
    static std::tuple<T...> Read(const JsonValue& value) {
        const JsonList& list = AsList(value);
        if (list.size() != sizeof...(T)) ThrowWrongJsonKind("a tuple", value);
        return ReadElements(list, std::index_sequence_for<T...>());
    }

private:
    template <size_t... I>
    static std::tuple<T...> ReadElements(const JsonList& list, std::index_sequence<I...>) {
        return {FromJson<T>(list[I])...};
    }
};

// A map with text keys is written as a JSON object, any other as a list of [key, value] pairs.
template <class K, class V>
struct JsonTraits<std::map<K, V>> {
    static JsonValue Write(const std::map<K, V>& values) {
        if constexpr (std::is_same_v<K, std::string>) {
            JsonMap map;
            map.reserve(values.size());
            for (const auto& [key, value] : values) map.emplace(key, ToJson(value));
            return map;
        } else {
            JsonList list;
            list.reserve(values.size());
            for (const auto& [key, value] : values) list.push_back(ToJsonList(key, value));
            return list;
        }
    }
    static std::map<K, V> Read(const JsonValue& value) {
        std::map<K, V> result;
        if constexpr (std::is_same_v<K, std::string>) {
            for (const auto& member : AsMap(value)) result[std::string(member.key())] = FromJson<V>(member.value());
        } else {
            for (const JsonValue& element : AsList(value)) {
                auto [key, mapped] = FromJson<std::pair<K, V>>(element);
                result[std::move(key)] = std::move(mapped);
            }
        }
        return result;
    }
};

// A record that converts itself.
template <class T>
struct JsonTraits<T, std::void_t<decltype(std::declval<const T&>().ToJson()),
                                 decltype(T::FromJson(std::declval<const JsonValue&>()))>> {
    static JsonValue Write(const T& value) { return value.ToJson(); }
    static T Read(const JsonValue& value) { return T::FromJson(value); }
};

}  // namespace tarvel

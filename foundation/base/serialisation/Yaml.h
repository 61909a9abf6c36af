#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <variant>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/InsertionOrderedMap.h"

namespace tarvel {

// What the older stored records consist of: no value, booleans, integers, floats, texts, bytes, lists, tuples, and maps
// with any of these as keys. New records are JSON.
//
//     YamlValue options = ParseYaml(text);
//     int width = options.Get<std::pair<int, int>>("thumbnail_dimensions").first;
//     options.Set("password", std::optional<Bytes>());
class YamlValue {
public:
    using List = std::vector<YamlValue>;
    struct Tuple {
        List items;
        bool operator==(const Tuple&) const = default;
    };
    struct Map {
        std::string tag;  // "Imageboard" for the records of that name; empty for plain maps
        InsertionOrderedMap<YamlValue, YamlValue> entries = {};
        friend bool operator==(const Map& a, const Map& b);  // the order counts
    };

    YamlValue() = default;

    // From numbers, texts, Bytes, optionals, vectors and sets (lists), pairs and tuples (tuples), maps, and records
    // that have an operation `YamlValue ToYaml() const`.
    template <class T>
        requires(!std::derived_from<T, YamlValue>)
    YamlValue(const T& value) : content_(Convert(value)) {}

    // The other way round. Lists are taken for tuples and tuples for lists; records need a
    // `static T FromYaml(const YamlValue&)`. Throws SerialisationException when the value is of another kind or range.
    template <class T>
    T As() const;

    // Entries of a map. Get throws SerialisationException when the key is missing, or this is no map.
    bool Has(const YamlValue& key) const { return GetMap().entries.Find(key); }
    template <class T>
    T Get(const YamlValue& key) const {
        const YamlValue* value = GetMap().entries.Find(key);
        if (!value) ThrowMissing(key);
        return value->As<T>();
    }
    // Makes an empty value a map.
    void Set(YamlValue key, YamlValue value);

    const Map& GetMap() const;     // throws for other kinds
    const List& GetItems() const;  // of a list or tuple; throws for other kinds

    bool IsNone() const { return std::holds_alternative<std::monostate>(content_); }

    bool operator==(const YamlValue&) const = default;

private:
    friend std::string DumpYaml(const YamlValue& value);
    using Content = std::variant<std::monostate, bool, int64_t, double, std::string, Bytes, List, Tuple, Map>;

    template <class T>
    static Content Convert(const T& value);

    template <class Kind>
    const Kind& Expect(const char* name) const {
        const Kind* kind = std::get_if<Kind>(&content_);
        if (!kind) ThrowWrongKind(name);
        return *kind;
    }
    [[noreturn]] static void ThrowWrongKind(const char* wanted);
    [[noreturn]] static void ThrowMissing(const YamlValue& key);

    Content content_;
};

// Base of the older records, which are stored as maps tagged with their names.
class TarvelYAMLBase {
public:
    virtual ~TarvelYAMLBase() = default;
    virtual YamlValue ToYaml() const = 0;
};

struct YamlLimits {
    size_t max_depth = 100;
    size_t max_size = size_t{16} << 20;  // bytes of text, also after aliases were replaced by what they stand for
    size_t max_values = 1'000'000;
};

// Reads one YAML text. Only the kinds above are made, whatever the text asks for. Throws SerialisationException for
// anything else, and beyond the limits.
YamlValue ParseYaml(std::string_view text, const YamlLimits& limits = {});

// One line that ParseYaml reads back as an equal value; bytes of texts that are not UTF-8 become U+FFFD.
std::string DumpYaml(const YamlValue& value);

// ---- implementation

namespace yaml_internal {

template <class T, template <class...> class Template>
inline constexpr bool is_a = false;
template <template <class...> class Template, class... T>
inline constexpr bool is_a<Template<T...>, Template> = true;

}  // namespace yaml_internal

template <class T>
YamlValue::Content YamlValue::Convert(const T& value) {
    using yaml_internal::is_a;
    if constexpr (std::is_same_v<T, std::nullptr_t> || std::is_same_v<T, std::nullopt_t>) {
        return {};
    } else if constexpr (std::is_same_v<T, bool>) {
        return value;
    } else if constexpr (std::is_enum_v<T> || std::is_integral_v<T>) {
        return static_cast<int64_t>(value);
    } else if constexpr (std::is_floating_point_v<T>) {
        return static_cast<double>(value);
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
        return std::string(std::string_view(value));
    } else if constexpr (is_a<T, std::optional>) {
        return value ? Convert(*value) : Content();
    } else if constexpr (is_a<T, std::vector> || is_a<T, std::set>) {
        return List(value.begin(), value.end());
    } else if constexpr (is_a<T, std::pair> || is_a<T, std::tuple>) {
        return Tuple{std::apply([](const auto&... items) { return List{YamlValue(items)...}; }, value)};
    } else if constexpr (is_a<T, std::map>) {
        Map map;
        for (const auto& [key, mapped] : value) map.entries.Set(key, mapped);
        return map;
    } else if constexpr (requires { value.ToYaml(); }) {
        return value.ToYaml().content_;
    } else {
        return Content(value);
    }
}

template <class T>
T YamlValue::As() const {
    using yaml_internal::is_a;
    if constexpr (std::is_same_v<T, YamlValue>) {
        return *this;
    } else if constexpr (std::is_same_v<T, bool>) {
        return Expect<bool>("a boolean");
    } else if constexpr (std::is_enum_v<T>) {
        return static_cast<T>(As<std::underlying_type_t<T>>());
    } else if constexpr (std::is_integral_v<T>) {
        auto value = Expect<int64_t>("an integer");
        if (!std::in_range<T>(value)) ThrowWrongKind("a smaller integer");
        return static_cast<T>(value);
    } else if constexpr (std::is_floating_point_v<T>) {
        if (auto integer = std::get_if<int64_t>(&content_)) return static_cast<T>(*integer);
        return static_cast<T>(Expect<double>("a number"));
    } else if constexpr (std::is_same_v<T, std::string>) {
        return Expect<std::string>("a text");
    } else if constexpr (std::is_same_v<T, Bytes>) {
        return Expect<Bytes>("bytes");
    } else if constexpr (is_a<T, std::optional>) {
        return IsNone() ? T() : T(As<typename T::value_type>());
    } else if constexpr (is_a<T, std::vector> || is_a<T, std::set>) {
        T result;
        for (const YamlValue& item : GetItems()) result.insert(result.end(), item.As<typename T::value_type>());
        return result;
    } else if constexpr (is_a<T, std::pair> || is_a<T, std::tuple>) {
        const List& items = GetItems();
        if (items.size() != std::tuple_size_v<T>) ThrowWrongKind("a tuple of another length");
        return [&]<size_t... I>(std::index_sequence<I...>) {
            return T(items[I].template As<std::tuple_element_t<I, T>>()...);
        }(std::make_index_sequence<std::tuple_size_v<T>>());
    } else if constexpr (is_a<T, std::map>) {
        T result;
        for (const auto& [key, mapped] : GetMap().entries) {
            result[key.template As<typename T::key_type>()] = mapped.template As<typename T::mapped_type>();
        }
        return result;
    } else {
        return T::FromYaml(*this);
    }
}

}  // namespace tarvel

template <>
struct std::hash<tarvel::YamlValue> {
    size_t operator()(const tarvel::YamlValue& value) const;
};

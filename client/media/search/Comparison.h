#pragma once

#include <optional>
#include <string_view>

#include "foundation/base/TextLookup.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// How a predicate compares. Ratios are wider or taller, not more or less; "about" is some way to either side.
// Predicates sort by these as they would by the texts.
enum class Comparison { LESS, EQUAL, MORE, TALLER, WIDER, ABOUT };

// The texts that are shown and stored.
inline constexpr TextLookup<Comparison, 6> comparison_string_lookup{{{
    {Comparison::LESS, "<"},
    {Comparison::EQUAL, "="},
    {Comparison::MORE, ">"},
    {Comparison::TALLER, "taller than"},
    {Comparison::WIDER, "wider than"},
    {Comparison::ABOUT, "≈"},
}}};

constexpr std::optional<Comparison> FindComparison(std::string_view text) {
    for (const auto& [comparison, its_text] : comparison_string_lookup) {
        if (text == its_text) return comparison;
    }
    return std::nullopt;
}

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::Comparison> {
    static JsonValue Write(client::Comparison value) { return ToJson(client::comparison_string_lookup[value]); }
    static client::Comparison Read(const JsonValue& value) {
        if (const auto comparison = client::FindComparison(AsText(value))) return *comparison;
        throw SerialisationException(fmt::format("\"{}\" is no comparison!", AsText(value)));
    }
};

#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

namespace tarvel::client {

// What a cell of a report list is sorted by. All kinds of values share one total order: null, then numbers, then
// strings (by HumanTextSortKey), then tuples and vectors, element by element.
class SortValue {
public:
    SortValue() = default;  // null
    SortValue(std::nullopt_t) {}
    SortValue(std::string_view text);
    SortValue(const std::string& text) : SortValue(std::string_view(text)) {}
    SortValue(const char* text) : SortValue(std::string_view(text)) {}

    template <class Number>
        requires std::is_arithmetic_v<Number> || std::is_enum_v<Number>
    SortValue(Number number) : key_(EncodeNumber(static_cast<double>(number))) {}

    template <class T>
    SortValue(const std::optional<T>& value) : SortValue(value ? SortValue(*value) : SortValue()) {}
    template <class A, class B>
    SortValue(const std::pair<A, B>& pair) : key_(EncodeTuple({SortValue(pair.first), SortValue(pair.second)})) {}
    template <class... T>
    SortValue(const std::tuple<T...>& tuple)
        : key_(std::apply([](const auto&... elements) { return EncodeTuple({SortValue(elements)...}); }, tuple)) {}
    template <class T>
    SortValue(const std::vector<T>& elements)
        : key_(EncodeTuple(std::vector<SortValue>(elements.begin(), elements.end()))) {}

    // The byte order of keys is the order of the values.
    const std::string& GetKey() const { return key_; }
    auto operator<=>(const SortValue&) const = default;

private:
    static std::string EncodeNumber(double number);
    static std::string EncodeTuple(const std::vector<SortValue>& elements);

    std::string key_ = "\1";
};

// One cell of a report list: a string that is sorted by itself, or {string, sort value}.
class ListCell {
public:
    ListCell(std::string text) : text_(std::move(text)) {}
    ListCell(const char* text) : text_(text) {}
    ListCell(std::string text, SortValue sort_value) : text_(std::move(text)), sort_value_(std::move(sort_value)) {}

    const std::string& GetText() const { return text_; }
    const SortValue& GetSortValue() const {
        if (!sort_value_) sort_value_.emplace(text_);
        return *sort_value_;
    }

private:
    std::string text_;
    mutable std::optional<SortValue> sort_value_;  // made from the text on first use: most columns are never sorted
};

using ListRow = std::vector<ListCell>;  // one cell for each column

}  // namespace tarvel::client

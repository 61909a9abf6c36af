#include "client/gui/widgets/lists/ListCell.h"

#include <bit>
#include <cmath>
#include <cstdint>

#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// The first byte of a key. No key is a prefix of another, so the keys of a tuple's elements can simply be joined.
constexpr char END_OF_TUPLE = 0;
constexpr char KIND_NULL = 1;
constexpr char KIND_NUMBER = 2;
constexpr char KIND_TEXT = 3;
constexpr char KIND_TUPLE = 4;

}  // namespace

SortValue::SortValue(std::string_view text) : key_(1, KIND_TEXT) {
    const std::string human_key = HumanTextSortKey(text);
    key_.reserve(human_key.size() + 8);
    for (char byte : human_key) {
        key_ += byte;
        if (byte == '\0') key_ += '\xFF';  // two zero bytes end the text
    }
    key_.append(2, '\0');
}

std::string SortValue::EncodeNumber(double number) {
    if (std::isnan(number)) return std::string(1, KIND_NULL);
    constexpr uint64_t SIGN = uint64_t{1} << 63;
    auto bits = std::bit_cast<uint64_t>(number + 0.0);  // -0.0 becomes 0.0
    bits = (bits & SIGN) ? ~bits : bits | SIGN;
    std::string key(1, KIND_NUMBER);
    for (int shift = 56; shift >= 0; shift -= 8) key += static_cast<char>(bits >> shift);
    return key;
}

std::string SortValue::EncodeTuple(const std::vector<SortValue>& elements) {
    std::string key(1, KIND_TUPLE);
    for (const SortValue& element : elements) key += element.key_;
    return key + END_OF_TUPLE;
}

}  // namespace tarvel::client

#include "client/downloader/parsing/DecimalInteger.h"

#include <algorithm>
#include <charconv>

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

struct Decimal {
    bool negative = false;
    std::string digits;  // ASCII, without leading zeros; empty for 0
};

std::optional<Decimal> Read(std::string_view text) {
    text = Trim(text);
    Decimal number{.negative = text.starts_with('-'), .digits = {}};
    if (number.negative || text.starts_with('+')) text.remove_prefix(1);
    if (text.empty()) return std::nullopt;
    for (size_t i = 0; i < text.size();) {
        UChar32 c = 0;
        U8_NEXT(text.data(), i, text.size(), c);
        if (!u_isdigit(c)) return std::nullopt;
        const int digit = u_charDigitValue(c);
        if (digit != 0 || !number.digits.empty()) number.digits += static_cast<char>('0' + digit);
    }
    return number;
}

}  // namespace

std::optional<std::string> AddToDecimalInteger(std::string_view text, int64_t delta) {
    std::optional<Decimal> read = Read(text);
    if (!read) return std::nullopt;

    // The sum has the sign of the operand with the larger magnitude, so its digits are changed in place.
    Decimal large = std::move(*read);
    Decimal small = *Read(std::to_string(delta));
    if (large.digits.size() == small.digits.size() ? large.digits < small.digits
                                                   : large.digits.size() < small.digits.size()) {
        std::swap(large, small);
    }
    const int direction = large.negative == small.negative ? 1 : -1;
    std::string& digits = large.digits;
    digits.insert(0, 1, '0');
    int carry = 0;
    for (size_t place = 1; place <= digits.size(); ++place) {
        char& digit = digits[digits.size() - place];
        const int other = place <= small.digits.size() ? small.digits[small.digits.size() - place] - '0' : 0;
        const int sum = digit - '0' + direction * other + carry;
        carry = sum < 0 ? -1 : sum / 10;
        digit = static_cast<char>('0' + sum - 10 * carry);
    }
    digits.erase(0, digits.find_first_not_of('0'));
    if (digits.empty()) return "0";
    return large.negative ? "-" + digits : digits;
}

std::optional<int64_t> ReadDecimalInteger(std::string_view text) {
    const std::optional<std::string> plain = AddToDecimalInteger(text, 0);
    int64_t number = 0;
    if (!plain || std::from_chars(plain->data(), plain->data() + plain->size(), number).ec != std::errc()) {
        return std::nullopt;
    }
    return number;
}

}  // namespace tarvel::client

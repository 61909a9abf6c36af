#include "foundation/base/Bytes.h"

#include "foundation/base/Exceptions.h"

namespace tarvel {

namespace {

int HexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

}  // namespace

Bytes Bytes::FromHex(std::string_view hex) {
    constexpr std::string_view BLANKS = " \t\r\n";
    size_t start = hex.find_first_not_of(BLANKS);
    if (start == std::string_view::npos) return Bytes();
    hex = hex.substr(start, hex.find_last_not_of(BLANKS) - start + 1);
    std::string data;
    if (hex.size() % 2 == 0) {
        data.reserve(hex.size() / 2);
        for (size_t i = 0; i < hex.size(); i += 2) {
            int high = HexDigit(hex[i]);
            int low = HexDigit(hex[i + 1]);
            if (high < 0 || low < 0) break;
            data.push_back(static_cast<char>(high * 16 + low));
        }
    }
    if (data.size() * 2 != hex.size()) throw SerialisationException("A text is not hexadecimal!");
    return Bytes(std::move(data));
}

std::string Bytes::ToHex() const {
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string hex(data_.size() * 2, '\0');
    for (size_t i = 0; i < data_.size(); ++i) {
        auto byte = static_cast<unsigned char>(data_[i]);
        hex[2 * i] = DIGITS[byte >> 4];
        hex[2 * i + 1] = DIGITS[byte & 15];
    }
    return hex;
}

}  // namespace tarvel

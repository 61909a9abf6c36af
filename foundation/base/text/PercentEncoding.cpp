#include "foundation/base/text/PercentEncoding.h"

namespace tarvel {

namespace {

bool IsUnreserved(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '.' ||
           c == '-' || c == '~';
}

int GetDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

}  // namespace

std::string PercentEncode(std::string_view text, std::string_view safe) {
    constexpr char DIGITS[] = "0123456789ABCDEF";
    std::string result;
    result.reserve(text.size());
    for (char c : text) {
        if (IsUnreserved(c) || safe.find(c) != std::string_view::npos) {
            result += c;
        } else {
            auto byte = static_cast<unsigned char>(c);
            result += {'%', DIGITS[byte / 16], DIGITS[byte % 16]};
        }
    }
    return result;
}

std::string PercentDecode(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        int high = text[i] == '%' && i + 2 < text.size() ? GetDigit(text[i + 1]) : -1;
        int low = high >= 0 ? GetDigit(text[i + 2]) : -1;
        if (low >= 0) {
            result += static_cast<char>(high * 16 + low);
            i += 2;
        } else {
            result += text[i];
        }
    }
    return result;
}

}  // namespace tarvel

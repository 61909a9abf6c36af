#include "foundation/base/text/UndecodableBytes.h"

#include <unicode/utf8.h>

#include "foundation/base/text/Text.h"

namespace tarvel {

namespace {

constexpr char LEAD_BYTE = '\xf4';  // of every character that stands for a byte

}  // namespace

std::string EscapeUndecodableBytes(std::string_view bytes) {
    if (bytes.find(LEAD_BYTE) == std::string_view::npos && IsValidUTF8(bytes)) return std::string(bytes);
    std::string text;
    for (size_t i = 0; i < bytes.size();) {
        size_t start = i;
        UChar32 character = 0;
        U8_NEXT(bytes.data(), i, bytes.size(), character);
        std::string_view sequence = bytes.substr(start, i - start);
        // A name that really holds one of the private-use characters is escaped byte by byte, too.
        if (character >= 0 && !StandsForUndecodableByte(character)) {
            text += sequence;
            continue;
        }
        for (char byte : sequence) {
            char encoded[U8_MAX_LENGTH];
            size_t length = 0;
            U8_APPEND_UNSAFE(encoded, length, UNDECODABLE_BYTE_BASE + static_cast<unsigned char>(byte));
            text.append(encoded, length);
        }
    }
    return text;
}

std::string RestoreUndecodableBytes(std::string_view text) {
    if (text.find(LEAD_BYTE) == std::string_view::npos) return std::string(text);
    std::string bytes;
    for (size_t i = 0; i < text.size();) {
        size_t start = i;
        UChar32 character = 0;
        U8_NEXT(text.data(), i, text.size(), character);
        if (StandsForUndecodableByte(character)) {
            bytes += static_cast<char>(character - UNDECODABLE_BYTE_BASE);
        } else {
            bytes += text.substr(start, i - start);
        }
    }
    return bytes;
}

}  // namespace tarvel

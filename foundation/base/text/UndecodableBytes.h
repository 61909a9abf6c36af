#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarvel {

// File names need not be UTF-8, but stored text must be. These functions convert between the two without loss: each
// byte that is not part of valid UTF-8 becomes the private-use character UNDECODABLE_BYTE_BASE + byte. DumpJson writes
// those characters as \udc80 to \udcff, and ParseJson reads them back.
inline constexpr int32_t UNDECODABLE_BYTE_BASE = 0x10fe00;

constexpr bool StandsForUndecodableByte(int32_t character) {
    return character >= UNDECODABLE_BYTE_BASE + 0x80 && character <= UNDECODABLE_BYTE_BASE + 0xff;
}

std::string EscapeUndecodableBytes(std::string_view bytes);
std::string RestoreUndecodableBytes(std::string_view text);

}  // namespace tarvel

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tarvel {

// A number of up to 4 bytes from a file's header; 0 for bytes that are not there.
inline uint32_t ReadNumber(std::span<const uint8_t> bytes, size_t offset, int size, bool big_endian) {
    if (offset > bytes.size() || bytes.size() - offset < static_cast<size_t>(size)) return 0;
    uint32_t number = 0;
    for (int i = 0; i < size; ++i) {
        number = number << 8 | bytes[offset + static_cast<size_t>(big_endian ? i : size - 1 - i)];
    }
    return number;
}

}  // namespace tarvel

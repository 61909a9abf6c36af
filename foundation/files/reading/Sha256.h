#pragma once

#include <cstdint>
#include <span>

#include "foundation/base/Bytes.h"

namespace tarvel {

inline constexpr size_t SHA256_SIZE = 32;  // bytes

// The SHA-256 of bytes in memory, by which files are named and under which secret keys are kept.
Hash GetSHA256(const Bytes& bytes);
Hash GetSHA256(std::span<const uint8_t> bytes);

}  // namespace tarvel

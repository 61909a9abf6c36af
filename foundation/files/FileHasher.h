#pragma once

#include <cstdint>
#include <span>

#include "foundation/files/FileHandling.h"

namespace tarvel {

// The digests behind GetHashFromPath and GetHashesFromPath.

Hash ComputeSHA256(std::span<const uint8_t> bytes);
Hash ComputeSHA256(const std::filesystem::path& path);

// Large files are hashed by a thread for each digest, fed by the calling one: each block is read once, and the whole
// takes little longer than its slowest digest.
FileHashes ComputeFileHashes(const std::filesystem::path& path);

}  // namespace tarvel

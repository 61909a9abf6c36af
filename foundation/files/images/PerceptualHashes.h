#pragma once

#include <filesystem>
#include <set>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel {

// Perceptual hashes: 8 bytes that differ in few bits between pictures that look alike. They are stored and compared for
// years, so each step is done in whole numbers and gives the same bits on every machine.

// One hash, or none for a picture without detail.
std::set<Bytes> GenerateShapePerceptualHashes(const std::filesystem::path& path, Mime type);

// Keeps the hashes that differ in more than 4 bits from the hash of a blank image (0x80 and seven zero bytes).
std::set<Bytes> DiscardBlankPerceptualHashes(std::set<Bytes> hashes);

}  // namespace tarvel

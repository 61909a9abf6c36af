#pragma once

#include <filesystem>

#include "foundation/base/Bytes.h"

namespace tarvel {

// A hash of what a picture, film or sound file shows and plays. It stays the same when another program writes a rating,
// keywords or a comment into the file. Empty for types in which programs seldom write such notes. Reads the whole file.
// Throws for one that cannot be read.
Bytes GetContentHash(const std::filesystem::path& path);

}  // namespace tarvel

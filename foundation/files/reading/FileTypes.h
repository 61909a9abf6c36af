#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "foundation/base/model/Mimes.h"

namespace tarvel {

class InputFile;

// How many of a file's first bytes settle its type.
inline constexpr size_t MAGIC_SIZE = 256;

// The type that a file's first bytes name; it may be an UNDETERMINED one. No value when no rule knows them.
std::optional<Mime> FindMagicMime(std::span<const uint8_t> start);

// Whether a PNG is animated: it says so before its first picture data.
bool IsAnimatedPNG(const InputFile& file);

}  // namespace tarvel

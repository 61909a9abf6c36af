#pragma once

#include <filesystem>

#include "foundation/network/RequestArguments.h"

namespace tarvel {

// What an uploaded file is, as the arguments of its request: "path" (text), "hash" (Bytes), "size", "mime" (integers),
// "has_audio" (boolean), and those of "width", "height", "duration", "num_frames", "num_words" (integers) and
// "thumbnail" (Bytes) that it has. A BMP becomes a PNG first. Throws BadRequestException for a file that cannot be read
// or, unless they are allowed, is a decompression bomb.
ParsedRequestArguments ParseFileArguments(const std::filesystem::path& path, bool decompression_bombs_ok = false);

}  // namespace tarvel

#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace tarvel {

class InputFile;

// How a camera says its picture is to be turned, 1 to 8, from an application segment of a JPEG. No value when the
// segment is no EXIF data or cannot be read; 1 when it does not say.
std::optional<int> ReadExifOrientation(std::span<const uint8_t> segment);

// The same for a whole JPEG, by the first segment that tells; 1 when none does.
int FindExifOrientation(const InputFile& jpeg);

}  // namespace tarvel

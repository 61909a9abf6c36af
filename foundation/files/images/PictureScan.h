#pragma once

#include <optional>
#include <set>

#include "foundation/base/Bytes.h"
#include "foundation/files/images/PixelArray.h"

namespace tarvel {

class PictureReader;

// What one pass over the rows of a picture gives.
struct PictureScan {
    PixelArray thumbnail;  // upright
    std::set<Bytes> perceptual_hashes;
};

struct PictureScanOptions {
    std::optional<Resolution> thumbnail;  // its upright size, no larger than the picture; none: not wanted
    bool perceptual_hashes = false;
};

// Decodes the whole picture, even when nothing is wanted: whoever measures a picture must know that it can be shown.
PictureScan ScanPicture(PictureReader& reader, const PictureScanOptions& options);

}  // namespace tarvel

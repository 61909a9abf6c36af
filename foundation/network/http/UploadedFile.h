#pragma once

#include <memory>
#include <optional>

#include "foundation/files/FileHandling.h"

namespace tarvel {

class TemporaryFile;

// A file that a caller uploaded, looked through and ready to be stored. Whoever holds it keeps its bytes on the disk.
struct UploadedFile {
    std::shared_ptr<TemporaryFile> file;
    Hash hash;
    FileInfo info;
    std::optional<Bytes> thumbnail;  // for types that have one
};

// Looks through the body of an upload. A BMP becomes a PNG first. Throws BadRequestException for a file that cannot be
// read or, unless they are allowed, is a decompression bomb.
UploadedFile ParseFileArguments(std::shared_ptr<TemporaryFile> file, bool decompression_bombs_ok = false);

}  // namespace tarvel

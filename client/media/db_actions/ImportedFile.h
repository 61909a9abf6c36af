#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/files/FileHandling.h"

namespace tarvel::client {

// What the database records of a new file. Its bytes are in the file store by then.
struct ImportedFile {
    FileHashes hashes;  // the digests beside the SHA-256 may be missing
    FileInfo info;
    std::vector<Bytes> perceptual_hashes;  // 8 bytes each
    std::optional<int64_t> modified_timestamp;
    bool archive = false;  // rather than put into the inbox
    // The database already listed the file, but it was missing from the store before this import.
    bool was_missing = false;
};

}  // namespace tarvel::client

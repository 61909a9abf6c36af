#pragma once

#include <filesystem>

#include "foundation/base/Bytes.h"

namespace tarvel {

struct FileHashes {
    Hash sha256;  // the file's identity everywhere
    Bytes md5;    // the others serve only to look files up
    Bytes sha1;
    Bytes sha512;

    friend bool operator==(const FileHashes&, const FileHashes&) = default;
};

Hash GetHashFromPath(const std::filesystem::path& path);

// All four in one pass. Large files are hashed by a thread for each digest, fed by the calling one, in hardly more time
// than the slowest digest alone takes.
FileHashes GetHashesFromPath(const std::filesystem::path& path);

}  // namespace tarvel

#pragma once

#include <cstdint>
#include <optional>

#include "client/core/Ids.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

// What a file is. The database may know a file by its hash alone: then only the first two fields are there.
struct FileInfoManager {
    HashId hash_id = 0;
    Hash hash;
    std::optional<int64_t> size;  // bytes
    Mime mime = APPLICATION_UNKNOWN;
    std::optional<int> width;  // pixels
    std::optional<int> height;
    std::optional<int64_t> duration;  // milliseconds
    std::optional<int64_t> num_frames;
    std::optional<bool> has_audio;
    std::optional<int64_t> num_words;

    bool operator==(const FileInfoManager&) const = default;
};

}  // namespace tarvel::client

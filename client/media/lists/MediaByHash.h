#pragma once

#include <array>
#include <memory>
#include <unordered_map>

#include "client/media/lists/Media.h"

namespace tarvel::client {

// Finds the item of a list that shows a file. Copying it takes no time, even with a million files: copies share its
// parts, and each copies a part before it first changes it. All copies belong to one thread.
class MediaByHash {
public:
    MediaPtr Find(const Hash& hash) const;  // null when there is none
    bool Contains(const Hash& hash) const { return Find(hash) != nullptr; }
    size_t GetSize() const { return size_; }

    void Set(const Hash& hash, const MediaPtr& media);
    void Erase(const Hash& hash);
    void Clear() { *this = MediaByHash(); }

private:
    using Part = std::unordered_map<Hash, MediaPtr>;

    static size_t GetPartIndex(const Hash& hash);
    Part& GetOwnPart(const Hash& hash);

    std::array<std::shared_ptr<Part>, 256> parts_;  // by the first byte of the hash
    size_t size_ = 0;
};

}  // namespace tarvel::client

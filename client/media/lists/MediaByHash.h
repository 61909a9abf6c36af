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

    // Calls act(hash, item) for each of these files that is here. It goes through the fewer: 100,000 files that were
    // tagged elsewhere cost a list of a few hundred nothing.
    template <class Act>
    void ForEachOf(const Hashes& hashes, const Act& act) const;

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

template <class Act>
void MediaByHash::ForEachOf(const Hashes& hashes, const Act& act) const {
    if (hashes.size() <= size_) {
        for (const Hash& hash : hashes) {
            if (const MediaPtr found = Find(hash)) act(hash, found);
        }
        return;
    }
    for (const std::shared_ptr<Part>& part : parts_) {
        if (!part) continue;
        for (const auto& [hash, media] : *part) {
            if (hashes.contains(hash)) act(hash, media);
        }
    }
}

}  // namespace tarvel::client

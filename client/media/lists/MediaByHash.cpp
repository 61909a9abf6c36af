#include "client/media/lists/MediaByHash.h"

namespace tarvel::client {

size_t MediaByHash::GetPartIndex(const Hash& hash) {
    return hash.empty() ? 0 : static_cast<uint8_t>(hash.str().front());
}

MediaByHash::Part& MediaByHash::GetOwnPart(const Hash& hash) {
    std::shared_ptr<Part>& part = parts_[GetPartIndex(hash)];
    if (!part) {
        part = std::make_shared<Part>();
    } else if (part.use_count() > 1) {
        part = std::make_shared<Part>(*part);
    }
    return *part;
}

MediaPtr MediaByHash::Find(const Hash& hash) const {
    const std::shared_ptr<Part>& part = parts_[GetPartIndex(hash)];
    if (!part) return nullptr;
    const auto found = part->find(hash);
    return found == part->end() ? nullptr : found->second;
}

void MediaByHash::Set(const Hash& hash, const MediaPtr& media) {
    size_ += GetOwnPart(hash).insert_or_assign(hash, media).second ? 1 : 0;
}

void MediaByHash::Erase(const Hash& hash) {
    size_ -= GetOwnPart(hash).erase(hash);
}

}  // namespace tarvel::client

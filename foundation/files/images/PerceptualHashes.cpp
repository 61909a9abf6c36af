#include "foundation/files/images/PerceptualHashes.h"

#include "foundation/base/model/Keys.h"
#include "foundation/files/FileInspector.h"

namespace tarvel {

std::set<Bytes> GenerateShapePerceptualHashes(const std::filesystem::path& path, Mime type) {
    return FileInspector(path, {.mime = type, .perceptual_hashes = true}).GetPerceptualHashes();
}

std::set<Bytes> DiscardBlankPerceptualHashes(std::set<Bytes> hashes) {
    static const Bytes blank("\x80\0\0\0\0\0\0\0", 8);
    std::erase_if(hashes, [](const Bytes& hash) { return Get64BitHammingDistance(hash, blank) <= 4; });
    return hashes;
}

}  // namespace tarvel

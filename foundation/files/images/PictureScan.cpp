#include "foundation/files/images/PictureScan.h"

#include "foundation/files/images/AreaShrinker.h"
#include "foundation/files/images/PerceptualHasher.h"
#include "foundation/files/images/PictureReader.h"

namespace tarvel {

PictureScan ScanPicture(PictureReader& reader, const PictureScanOptions& options) {
    // The hash is made from every pixel, so that it never depends on what else was asked.
    if (!options.perceptual_hashes) reader.ReduceTo(options.thumbnail.value_or(Resolution{1, 1}));

    const Resolution resolution = reader.GetStoredResolution();
    const int channels = reader.GetNumChannels();
    std::optional<AreaShrinker> thumbnail;
    if (auto size = options.thumbnail) {
        if (reader.GetOrientation() >= 5) std::swap(size->width, size->height);
        thumbnail.emplace(resolution, *size, channels);
    }
    std::optional<PerceptualHasher> hasher;
    if (options.perceptual_hashes) hasher.emplace(resolution, channels);

    constexpr int STRIP = 16;
    const size_t stride = static_cast<size_t>(resolution.width) * channels;
    std::vector<uint8_t> rows(stride * std::min(STRIP, resolution.height));
    for (int y = 0; y < resolution.height; y += STRIP) {
        const int count = std::min(STRIP, resolution.height - y);
        reader.ReadRows(rows.data(), count);
        if (hasher) hasher->AddRows(rows.data(), count);
        for (int i = 0; thumbnail && i < count; ++i) thumbnail->AddRow(rows.data() + stride * i);
    }

    PictureScan result;
    if (thumbnail) result.thumbnail = TurnUpright(thumbnail->GetPixelArray(), reader.GetOrientation());
    if (hasher) result.perceptual_hashes = hasher->Finish(reader.GetOrientation());
    return result;
}

}  // namespace tarvel

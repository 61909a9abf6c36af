#include "client/media/rendering/TarvelBitmap.h"

#include <lz4.h>

#include "client/core/options/ClientOptions.h"
#include "foundation/files/images/ImageHandling.h"

namespace tarvel::client {

TarvelBitmap::TarvelBitmap(const PixelArray& pixels, bool compressed)
    : size_(pixels.GetResolution()), depth_(pixels.GetNumChannels()), pixels_(pixels) {
    if (!compressed || pixels.size() > LZ4_MAX_INPUT_SIZE) return;
    // lz4 fails when its output does not fit. Photographs often do not shrink, and then stay as they are.
    const int size = static_cast<int>(pixels.size());
    std::string buffer(pixels.size(), '\0');
    const int length = LZ4_compress_default(reinterpret_cast<const char*>(pixels.data()), buffer.data(), size, size);
    if (length <= 0) return;
    compressed_ = buffer.substr(0, static_cast<size_t>(length));
    pixels_ = {};
}

PixelArray TarvelBitmap::GetPixels() const {
    if (pixels_) return pixels_;
    const int size = size_.width * size_.height * depth_;
    std::shared_ptr<uint8_t[]> data = AllocatePixels(static_cast<size_t>(size));
    LZ4_decompress_safe(compressed_.data(), reinterpret_cast<char*>(data.get()), static_cast<int>(compressed_.size()),
                        size);
    return {size_, depth_, std::move(data)};
}

PixelArray LoadPixelArray(const std::filesystem::path& path, Mime mime, const ClientOptions& options) {
    return GeneratePixelArray(path, mime, options.GetBoolean("load_images_with_fallback_library"));
}

TarvelBitmapPtr GenerateTarvelBitmapFromPixelArray(const PixelArray& pixels, bool compressed) {
    return std::make_shared<const TarvelBitmap>(pixels, compressed);
}

TarvelBitmapPtr GenerateTarvelBitmap(const std::filesystem::path& path, Mime mime, const ClientOptions& options,
                                     bool compressed) {
    return GenerateTarvelBitmapFromPixelArray(LoadPixelArray(path, mime, options), compressed);
}

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "foundation/base/model/Mimes.h"
#include "foundation/files/images/PixelArray.h"

namespace tarvel::client {

class ClientOptions;

// Rendered RGB or RGBA pixels, optionally lz4-compressed in memory. Immutable, so any thread may use it. The GUI thread
// converts it with GetWxBitmap (BitmapManager.h).
class TarvelBitmap {
public:
    TarvelBitmap(const PixelArray& pixels, bool compressed);

    Resolution GetSize() const { return size_; }
    int GetDepth() const { return depth_; }  // channels: 3 or 4
    size_t GetEstimatedMemoryFootprint() const { return pixels_ ? pixels_.size() : compressed_.size(); }

    PixelArray GetPixels() const;  // decompresses on every call

private:
    Resolution size_;
    int depth_;
    PixelArray pixels_;  // empty when compressed
    std::string compressed_;
};

using TarvelBitmapPtr = std::shared_ptr<const TarvelBitmap>;

// Decodes an image with the library that the user's options choose.
PixelArray LoadPixelArray(const std::filesystem::path& path, Mime mime, const ClientOptions& options);

TarvelBitmapPtr GenerateTarvelBitmapFromPixelArray(const PixelArray& pixels, bool compressed = true);
TarvelBitmapPtr GenerateTarvelBitmap(const std::filesystem::path& path, Mime mime, const ClientOptions& options,
                                     bool compressed = true);

}  // namespace tarvel::client

#include "client/gui/widgets/toolkit/BitmapManager.h"

#include <cstring>

#include "client/core/options/ClientOptions.h"
#include "client/media/rendering/TarvelBitmap.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_UNUSED_OF_ONE_SIZE = 11;
constexpr int64_t MAX_UNUSED_MEMORY = 512 << 20;
constexpr int DEFAULT_SIDE = 20;

int64_t GetMemory(const wxBitmap& bitmap) {
    return int64_t{bitmap.GetWidth()} * bitmap.GetHeight() * bitmap.GetDepth() / 8;
}

}  // namespace

wxBitmap BitmapManager::GetBitmap(int width, int height, int depth, double scale) {
    const wxSize size(width > 0 ? width : DEFAULT_SIDE, height > 0 ? height : DEFAULT_SIDE);
    wxBitmap bitmap;
    auto found = unused_.find({wxRound(size.x * scale), wxRound(size.y * scale), depth, scale});
    if (found == unused_.end() || found->second.empty()) {
        bitmap.CreateWithDIPSize(size, scale, depth);
        return bitmap;
    }
    bitmap = found->second.back();
    found->second.pop_back();
    unused_memory_ -= GetMemory(bitmap);
    return bitmap;
}

void BitmapManager::ReleaseBitmap(wxBitmap bitmap) {
    if (!bitmap.IsOk()) return;
    if (unused_memory_ + GetMemory(bitmap) > MAX_UNUSED_MEMORY) MaintainMemory();
    auto& pool = unused_[{bitmap.GetWidth(), bitmap.GetHeight(), bitmap.GetDepth(), bitmap.GetScaleFactor()}];
    if (pool.size() >= MAX_UNUSED_OF_ONE_SIZE) return;
    unused_memory_ += GetMemory(bitmap);
    pool.push_back(bitmap);
}

void BitmapManager::MaintainMemory() {
    unused_.clear();
    unused_memory_ = 0;
}

wxBitmap BitmapManager::GetMediaBackgroundBitmap() {
    const std::optional<std::string> path = options_.GetNoneableString("media_background_bmp_path");
    if (path == background_path_) return background_;
    background_path_ = path;
    background_ = wxBitmap();
    if (path) {
        ReportErrors([&] { background_ = GetWxBitmap(LoadPixelArray(*path, IMAGE_PNG, options_)); },
                     [] {
                         ShowText("Loading a bmp caused an error!");
                         ShowException();
                     });
    }
    return background_;
}

wxImage GetWxImage(const PixelArray& pixels) {
    const Resolution size = pixels.GetResolution();
    wxImage image(size.width, size.height, false);
    if (pixels.GetNumChannels() == 3) {
        std::memcpy(image.GetData(), pixels.data(), pixels.size());
        return image;
    }
    image.SetAlpha();
    unsigned char* rgb = image.GetData();
    unsigned char* alpha = image.GetAlpha();
    for (const uint8_t *pixel = pixels.data(), *end = pixel + pixels.size(); pixel != end; pixel += 4, rgb += 3) {
        std::memcpy(rgb, pixel, 3);
        *alpha++ = pixel[3];
    }
    return image;
}

wxBitmap GetWxBitmap(const PixelArray& pixels) {
    if (pixels.GetNumChannels() != 3) return wxBitmap(GetWxImage(pixels));
    // This image only borrows the pixels, and the bitmap only reads them.
    const Resolution size = pixels.GetResolution();
    return wxBitmap(wxImage(size.width, size.height, const_cast<uint8_t*>(pixels.data()), true));
}

wxBitmap GetWxBitmap(const TarvelBitmap& bitmap) {
    return GetWxBitmap(bitmap.GetPixels());
}

}  // namespace tarvel::client

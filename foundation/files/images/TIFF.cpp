#include "foundation/files/images/TIFF.h"

#include <tiffio.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/PictureReader.h"

namespace tarvel {

namespace {

using Handle = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

Handle Open(const std::filesystem::path& path) {
    static const bool quiet = [] {
        TIFFSetErrorHandler(nullptr);
        TIFFSetWarningHandler(nullptr);
        return true;
    }();
    return {quiet ? TIFFOpen(path.c_str(), "r") : nullptr, TIFFClose};
}

}  // namespace

std::optional<TIFFHeader> ReadTIFFHeader(const std::filesystem::path& path) {
    const Handle file = Open(path);
    if (!file) return {};
    uint32_t width = 0, height = 0;
    uint16_t samples = 1, depth = 1, num_extra = 0;
    uint16_t* extra = nullptr;
    TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(file.get(), TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetFieldDefaulted(file.get(), TIFFTAG_BITSPERSAMPLE, &depth);
    TIFFGetFieldDefaulted(file.get(), TIFFTAG_EXTRASAMPLES, &num_extra, &extra);
    if (width == 0 || height == 0 || width > INT32_MAX || height > INT32_MAX) return {};
    const double decoded_size = double{1} * width * height * std::max(4.0, samples * depth / 8.0);
    const uint16_t alpha = num_extra > 0 ? extra[0] : EXTRASAMPLE_UNSPECIFIED;
    const bool weighted = alpha == EXTRASAMPLE_ASSOCALPHA || (alpha == EXTRASAMPLE_UNASSALPHA && depth == 8);
    return TIFFHeader{{static_cast<int>(width), static_cast<int>(height)}, decoded_size, weighted};
}

PixelArray DecodeTIFF(const std::filesystem::path& path) {
    const auto header = ReadTIFFHeader(path);
    const Handle file = Open(path);
    if (!header || !file) throw MimeException(MALFORMED_IMAGE);
    const auto [width, height] = header->resolution;
    const auto pixels = AllocateEmptyPixels(static_cast<size_t>(width) * height * 4);
    if (!TIFFReadRGBAImageOriented(file.get(), static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                                   reinterpret_cast<uint32_t*>(pixels.get()), ORIENTATION_TOPLEFT,
                                   !TruncatedImagesLoad())) {
        throw MimeException(MALFORMED_IMAGE);
    }
    if (header->weighted) DivideByAlpha(pixels.get(), static_cast<size_t>(width) * height);
    return MakePixelArrayFromRGBA(pixels.get(), header->resolution);
}

}  // namespace tarvel

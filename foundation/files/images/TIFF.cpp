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

// How the samples of a file are stored.
struct Layout {
    explicit Layout(TIFF* file) {
        uint16_t num_extra = 0;
        uint16_t* extra = nullptr;
        TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &width);
        TIFFGetField(file, TIFFTAG_IMAGELENGTH, &height);
        TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &photometric);
        TIFFGetFieldDefaulted(file, TIFFTAG_SAMPLESPERPIXEL, &samples);
        TIFFGetFieldDefaulted(file, TIFFTAG_BITSPERSAMPLE, &depth);
        TIFFGetFieldDefaulted(file, TIFFTAG_SAMPLEFORMAT, &format);
        TIFFGetFieldDefaulted(file, TIFFTAG_PLANARCONFIG, &planar);
        TIFFGetFieldDefaulted(file, TIFFTAG_ORIENTATION, &orientation);
        TIFFGetFieldDefaulted(file, TIFFTAG_EXTRASAMPLES, &num_extra, &extra);
        if (num_extra > 0) alpha = extra[0];
    }

    bool IsGrey() const { return photometric == PHOTOMETRIC_MINISBLACK || photometric == PHOTOMETRIC_MINISWHITE; }
    bool IsInterleaved() const { return planar == PLANARCONFIG_CONTIG || samples == 1; }

    bool SuitsOpenCV() const {
        return IsInterleaved() && depth >= 8 &&
               ((photometric == PHOTOMETRIC_RGB && (samples == 3 || samples == 4)) ||
                (photometric == PHOTOMETRIC_MINISBLACK && samples == 1));
    }
    // libtiff's RGBA reader refuses some of these, and drops the alpha channel of others.
    bool NeedsSampleReader() const {
        return (depth == 8 || depth == 16) && format == SAMPLEFORMAT_UINT &&
               ((IsGrey() && samples == 2) || (photometric == PHOTOMETRIC_SEPARATED && (samples == 4 || samples == 5)));
    }

    uint32_t width = 0, height = 0;
    uint16_t photometric = PHOTOMETRIC_MINISBLACK, samples = 1, depth = 1, format = SAMPLEFORMAT_UINT;
    uint16_t planar = PLANARCONFIG_CONTIG, orientation = ORIENTATION_TOPLEFT, alpha = EXTRASAMPLE_UNSPECIFIED;
};

// All samples, interleaved and reduced to 8 bits.
std::shared_ptr<uint8_t[]> ReadSamples(TIFF* file, const Layout& layout) {
    const bool tiled = TIFFIsTiled(file);
    uint32_t block_width = layout.width, block_height = 0;
    if (tiled) TIFFGetField(file, TIFFTAG_TILEWIDTH, &block_width);
    TIFFGetFieldDefaulted(file, tiled ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, &block_height);
    if (!tiled) block_height = std::min(block_height, layout.height);
    const size_t in_block = layout.IsInterleaved() ? layout.samples : 1, bytes = layout.depth / 8;
    const double block_size = double{1} * block_width * block_height * static_cast<double>(in_block * bytes);
    if (block_size == 0 || block_size > INT32_MAX) throw MimeException(MALFORMED_IMAGE);

    const auto size = static_cast<tmsize_t>(block_size);
    const auto block = AllocateEmptyPixels(size);
    const auto result = AllocateEmptyPixels(size_t{layout.width} * layout.height * layout.samples);
    for (uint16_t plane = 0; plane < layout.samples / in_block; ++plane) {
        for (uint32_t top = 0; top < layout.height; top += block_height) {
            for (uint32_t left = 0; left < layout.width; left += block_width) {
                const tmsize_t read =
                    tiled ? TIFFReadEncodedTile(file, TIFFComputeTile(file, left, top, 0, plane), block.get(), size)
                          : TIFFReadEncodedStrip(file, TIFFComputeStrip(file, top, plane), block.get(), size);
                if (read < 0) throw MimeException(MALFORMED_IMAGE);
                const size_t count = std::min(block_width, layout.width - left) * in_block;
                for (size_t y = 0; y < std::min(block_height, layout.height - top); ++y) {
                    const uint8_t* in = block.get() + y * block_width * in_block * bytes;
                    uint8_t* out = result.get() + ((top + y) * layout.width + left) * layout.samples + plane;
                    for (size_t i = 0; i < count; ++i) {
                        out[i * (layout.samples / in_block)] =
                            bytes == 1 ? in[i] : static_cast<uint8_t>(reinterpret_cast<const uint16_t*>(in)[i] >> 8);
                    }
                }
            }
        }
    }
    return result;
}

PixelArray DecodeGreyOrCMYK(TIFF* file, const Layout& layout) {
    const auto samples = ReadSamples(file, layout);
    const size_t count = size_t{layout.width} * layout.height;
    const auto pixels = AllocatePixels(count * 4);
    for (size_t i = 0; i < count; ++i) {
        const uint8_t* in = samples.get() + i * layout.samples;
        uint8_t* out = pixels.get() + i * 4;
        for (int c = 0; c < 3; ++c) {
            out[c] = static_cast<uint8_t>(!layout.IsGrey() ? (255 - in[c]) * (255 - in[3]) / 255
                                          : layout.photometric == PHOTOMETRIC_MINISWHITE ? 255 - in[0]
                                                                                         : in[0]);
        }
        out[3] = layout.alpha == EXTRASAMPLE_UNSPECIFIED ? 255 : in[layout.samples - 1];
    }
    if (layout.alpha == EXTRASAMPLE_ASSOCALPHA) DivideByAlpha(pixels.get(), count);
    const Resolution resolution = {static_cast<int>(layout.width), static_cast<int>(layout.height)};
    return TurnUpright(TurnIntoPixelArray(pixels, resolution), layout.orientation);
}

}  // namespace

std::optional<TIFFHeader> ReadTIFFHeader(const std::filesystem::path& path) {
    const Handle file = Open(path);
    if (!file) return {};
    const Layout layout(file.get());
    if (layout.width == 0 || layout.height == 0 || layout.width > INT32_MAX || layout.height > INT32_MAX) return {};
    return TIFFHeader{
        .resolution = {static_cast<int>(layout.width), static_cast<int>(layout.height)},
        .decoded_size = double{1} * layout.width * layout.height * std::max(4.0, layout.samples * layout.depth / 8.0),
        .weighted =
            layout.alpha == EXTRASAMPLE_ASSOCALPHA || (layout.alpha == EXTRASAMPLE_UNASSALPHA && layout.depth == 8),
        .suits_opencv = layout.SuitsOpenCV()};
}

PixelArray DecodeTIFF(const std::filesystem::path& path) {
    const auto header = ReadTIFFHeader(path);
    const Handle file = Open(path);
    if (!header || !file) throw MimeException(MALFORMED_IMAGE);
    const Layout layout(file.get());
    if (layout.NeedsSampleReader()) return DecodeGreyOrCMYK(file.get(), layout);
    const auto [width, height] = header->resolution;
    const auto pixels = AllocateEmptyPixels(static_cast<size_t>(width) * height * 4);
    if (!TIFFReadRGBAImageOriented(file.get(), static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                                   reinterpret_cast<uint32_t*>(pixels.get()), ORIENTATION_TOPLEFT,
                                   !TruncatedImagesLoad())) {
        throw MimeException(MALFORMED_IMAGE);
    }
    // The RGBA reader multiplies the colours by their alpha at every depth.
    if (layout.alpha != EXTRASAMPLE_UNSPECIFIED) DivideByAlpha(pixels.get(), static_cast<size_t>(width) * height);
    return TurnIntoPixelArray(pixels, header->resolution);
}

void ReadTIFFData(const std::filesystem::path& path, const std::function<void(std::span<const uint8_t>)>& take) {
    const Handle file = Open(path);
    if (!file) throw MimeException(MALFORMED_IMAGE);
    std::vector<uint8_t> data;
    uint64_t left = std::filesystem::file_size(path);  // a malicious file may name the same data again and again
    do {
        const bool tiled = TIFFIsTiled(file.get());
        const uint32_t count = tiled ? TIFFNumberOfTiles(file.get()) : TIFFNumberOfStrips(file.get());
        for (uint32_t i = 0; i < count; ++i) {
            const uint64_t size = TIFFGetStrileByteCount(file.get(), i);
            if (size > left) throw MimeException(MALFORMED_IMAGE);
            left -= size;
            data.resize(size);
            const auto length = static_cast<tmsize_t>(size);
            const tmsize_t read = tiled ? TIFFReadRawTile(file.get(), i, data.data(), length)
                                        : TIFFReadRawStrip(file.get(), i, data.data(), length);
            if (read != length) throw MimeException(MALFORMED_IMAGE);
            take(data);
        }
    } while (TIFFReadDirectory(file.get()));
}

}  // namespace tarvel

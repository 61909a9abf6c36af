#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/reading/ByteReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

namespace {

enum Compression : uint64_t { PLAIN = 0, RLE8 = 1, RLE4 = 2, BIT_FIELDS = 3, ALPHA_BIT_FIELDS = 6 };

constexpr size_t FILE_HEADER_SIZE = 14;
constexpr size_t CORE_HEADER_SIZE = 12;  // the oldest form: 16-bit sides, and colours of three bytes

void Require(bool condition) {
    if (!condition) throw MimeException(MALFORMED_IMAGE);
}

class BMPDecoder {
public:
    explicit BMPDecoder(const std::filesystem::path& path) : file_(path) {}

    PixelArray Decode(PictureMemory& memory) {
        ReadHeaders();
        memory.Reserve({static_cast<int>(width_), static_cast<int>(height_)});
        const size_t count = static_cast<size_t>(width_) * height_;
        pixels_ = AllocateEmptyPixels(count * 4);
        if (compression_ == RLE8 || compression_ == RLE4)
            ReadRuns();
        else
            ReadRows();
        // Many programs declare an alpha channel and leave it 0.
        if (!has_alpha_) {
            for (size_t i = 0; i < count; ++i) pixels_[i * 4 + 3] = 255;
        }
        return TurnIntoPixelArray(std::move(pixels_), {static_cast<int>(width_), static_cast<int>(height_)});
    }

private:
    void ReadHeaders() {
        const auto head = file_.ReadAt(0, 2048);
        const auto read = [&](size_t offset, int size) { return ReadNumber(head, offset, size, false); };
        data_offset_ = read(10, 4);
        const size_t header_size = read(14, 4);
        Require(header_size >= CORE_HEADER_SIZE && FILE_HEADER_SIZE + header_size <= head.size());

        const bool core = header_size == CORE_HEADER_SIZE;
        width_ = core ? static_cast<int64_t>(read(18, 2)) : static_cast<int32_t>(read(18, 4));
        height_ = core ? static_cast<int64_t>(read(20, 2)) : static_cast<int32_t>(read(22, 4));
        top_down_ = height_ < 0;
        height_ = std::abs(height_);
        depth_ = static_cast<int>(read(core ? 24 : 28, 2));
        compression_ = header_size >= 20 ? read(30, 4) : PLAIN;
        Require(width_ > 0 && height_ > 0);
        if (width_ * height_ > MAX_PIXELS) throw MimeException(TOO_LARGE_IMAGE);
        Require(depth_ == 24 || (std::has_single_bit(static_cast<unsigned>(depth_)) && depth_ <= 32));

        if (compression_ == BIT_FIELDS || compression_ == ALPHA_BIT_FIELDS) {
            Require((depth_ == 16 || depth_ == 32) && header_size != 64);  // there, 3 means a fax compression
            const bool with_alpha = header_size >= 56 || compression_ == ALPHA_BIT_FIELDS;
            masks_ = {read(54, 4), read(58, 4), read(62, 4), with_alpha ? read(66, 4) : 0};
        } else {
            Require(compression_ == PLAIN || (compression_ == RLE8 && depth_ == 8) ||
                    (compression_ == RLE4 && depth_ == 4));
            masks_ = {0xFF0000, 0xFF00, 0xFF, depth_ == 32 && header_size >= 108 ? read(66, 4) & 0xFF000000 : 0};
            if (depth_ == 16) masks_ = {0x7C00, 0x3E0, 0x1F, 0};
        }

        // The palette lies between the headers and the pixels, and may be shorter than the depth allows.
        const size_t entry_size = core ? 3 : 4;
        size_t offset = FILE_HEADER_SIZE + header_size;
        Require(std::cmp_greater_equal(data_offset_, offset + (depth_ <= 8 ? entry_size : 0)));
        for (auto& colour : palette_) {
            if (offset + entry_size > std::min<uint64_t>(data_offset_, head.size())) break;
            colour = {head[offset + 2], head[offset + 1], head[offset]};
            offset += entry_size;
        }
    }

    uint8_t* GetPixel(int64_t x, int64_t y) const {
        return pixels_.get() + ((top_down_ ? y : height_ - 1 - y) * width_ + x) * 4;
    }
    void SetFromPalette(int64_t x, int64_t y, unsigned index) {
        if (x < width_ && y < height_) std::ranges::copy(palette_[index], GetPixel(x, y));
    }
    // The x-th palette index in bytes that hold one or several each, the first in the highest bits.
    unsigned GetIndex(const uint8_t* bytes, int64_t x) const {
        return bytes[x * depth_ / 8] >> (8 - depth_ - x * depth_ % 8) & ((1U << depth_) - 1);
    }

    void SetFromMasks(int64_t x, int64_t y, uint64_t value) {
        uint8_t* pixel = GetPixel(x, y);
        for (int channel = 0; channel < 4; ++channel) {
            const uint64_t mask = masks_[channel];
            if (mask == 0) continue;
            const int shift = std::countr_zero(mask);
            const uint64_t sample = (value & mask) >> shift, maximum = mask >> shift;
            pixel[channel] = static_cast<uint8_t>(maximum == 255 ? sample : (sample * 255 + maximum / 2) / maximum);
        }
        has_alpha_ |= pixel[3] != 0;
    }

    void ReadRows() {
        const int64_t size = (width_ * depth_ + 7) / 8, stride = (size + 3) / 4 * 4;
        Require(data_offset_ + stride * (height_ - 1) + size <= file_.GetSize());
        for (int64_t y = 0; y < height_; ++y) {
            const auto row = file_.ReadAt(data_offset_ + stride * y, size);
            Require(std::ssize(row) == size);
            for (int64_t x = 0; x < width_; ++x) {
                if (depth_ <= 8)
                    SetFromPalette(x, y, GetIndex(row.data(), x));
                else
                    SetFromMasks(x, y, ReadNumber(row, x * depth_ / 8, depth_ / 8, false));
            }
        }
    }

    // Pixels that the runs skip get the palette's first colour.
    void ReadRuns() {
        Require(data_offset_ < file_.GetSize());
        const auto data = file_.ReadAt(data_offset_, file_.GetSize() - data_offset_);
        size_t position = 0;
        const auto take = [&](size_t count) {
            Require(position + count <= data.size());
            return data.data() + std::exchange(position, position + count);
        };
        for (int64_t y = 0; y < height_; ++y) {
            for (int64_t x = 0; x < width_; ++x) SetFromPalette(x, y, 0);
        }
        for (int64_t x = 0, y = 0; y < height_ && (y < height_ - 1 || x < width_);) {
            const uint8_t* code = take(2);
            if (code[0] > 0) {
                for (int i = 0; i < code[0]; ++i) SetFromPalette(x++, y, GetIndex(code + 1, i % (8 / depth_)));
            } else if (code[1] == 0) {  // the end of a row
                x = 0;
                ++y;
            } else if (code[1] == 1) {  // the end of the picture
                break;
            } else if (code[1] == 2) {
                const uint8_t* jump = take(2);
                x += jump[0];
                y += jump[1];
            } else {
                const uint8_t* literal = take((code[1] * depth_ + 15) / 16 * 2);
                for (int i = 0; i < code[1]; ++i) SetFromPalette(x++, y, GetIndex(literal, i));
            }
        }
    }

    InputFile file_;
    int64_t data_offset_ = 0;
    int64_t width_ = 0;
    int64_t height_ = 0;
    bool top_down_ = false;
    int depth_ = 0;  // bits for each pixel
    uint64_t compression_ = PLAIN;
    std::array<uint64_t, 4> masks_{};  // red, green, blue, alpha
    std::array<std::array<uint8_t, 3>, 256> palette_{};

    std::shared_ptr<uint8_t[]> pixels_;  // RGBA
    bool has_alpha_ = false;
};

}  // namespace

PixelArray DecodeBMP(const std::filesystem::path& path, PictureMemory& memory) {
    return BMPDecoder(path).Decode(memory);
}

}  // namespace tarvel

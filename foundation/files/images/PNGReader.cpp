#include <png.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

struct PNGReader::State {
    png_structp png = nullptr;
    png_infop info = nullptr;
    InputFile::Stream file;
    size_t stride = 0;
    std::shared_ptr<uint8_t[]> whole;  // an interlaced picture, whose rows are complete only at its end
    size_t next = 0;                   // in it
    bool interlaced = false;
    bool damaged = false;  // the rest of the rows are lost

    explicit State(InputFile::Stream opened) : file(std::move(opened)) {
        png = png_create_read_struct(
            PNG_LIBPNG_VER_STRING, nullptr, [](png_structp self, png_const_charp) { png_longjmp(self, 1); },
            [](png_structp, png_const_charp) {});
        if (png) info = png_create_info_struct(png);
        if (!info) {
            png_destroy_read_struct(&png, nullptr, nullptr);
            throw std::bad_alloc();
        }
    }
    ~State() { png_destroy_read_struct(&png, &info, nullptr); }

    // Runs calls of the library, which leaves them by longjmp: no object in them may have a destructor.
    template <class Calls>
    bool Try(Calls calls) {
        if (setjmp(png_jmpbuf(png))) return false;
        calls();
        return true;
    }

    // Draws into the rows; those that a damaged file lacks stay as they are.
    void Decode(png_bytepp rows, uint32_t count) {
        if (damaged) return;
        damaged = !Try([=, this] {
            if (interlaced) {
                png_read_image(png, rows);
            } else {
                png_read_rows(png, rows, nullptr, count);
            }
        });
        if (damaged && !TruncatedImagesLoad()) {
            throw MimeException(MALFORMED_IMAGE);
        }
    }
};

PNGReader::PNGReader(std::FILE* file) : state_(new State(InputFile::Stream(file))) {
    if (!file) throw MimeException(MALFORMED_IMAGE);
    auto* png = state_->png;
    auto* info = state_->info;
    const bool readable = state_->Try([=] {
        png_init_io(png, file);
        png_set_chunk_cache_max(png, 2);  // packed texts could fill the memory; the fewest that the library can keep
        png_set_user_limits(png, INT32_MAX, INT32_MAX);  // what is too large is decided by whoever reads the rows
        png_read_info(png, info);
    });
    if (!readable) throw MimeException(MALFORMED_IMAGE);
    resolution_ = {static_cast<int>(png_get_image_width(png, info)), static_cast<int>(png_get_image_height(png, info))};

    state_->interlaced = needs_whole_picture_ = png_get_interlace_type(png, info) != PNG_INTERLACE_NONE;
    const bool prepared = state_->Try([=] {
        png_set_expand(png);
        png_set_strip_16(png);
        png_set_gray_to_rgb(png);
        png_set_interlace_handling(png);
        png_read_update_info(png, info);
    });
    channels_ = png_get_channels(png, info);
    state_->stride = static_cast<size_t>(resolution_.width) * channels_;
    if (!prepared || channels_ < 3 || png_get_rowbytes(png, info) != state_->stride) {
        throw MimeException(MALFORMED_IMAGE);
    }
}

PNGReader::PNGReader(const std::filesystem::path& path) : PNGReader(InputFile(path).MakeStream().release()) {}

PNGReader::PNGReader(std::span<const uint8_t> bytes)
    : PNGReader(fmemopen(const_cast<uint8_t*>(bytes.data()), bytes.size(), "rb")) {}

PNGReader::~PNGReader() = default;

void PNGReader::ReadRows(uint8_t* rows, int count) {
    const size_t size = state_->stride * count;
    if (!state_->interlaced) {
        if (TruncatedImagesLoad()) std::memset(rows, 0, size);
        std::vector<png_bytep> pointers(count);
        for (int y = 0; y < count; ++y) pointers[y] = rows + state_->stride * y;
        state_->Decode(pointers.data(), static_cast<uint32_t>(count));
        return;
    }
    if (!state_->whole) {
        state_->whole = AllocateEmptyPixels(state_->stride * resolution_.height);
        std::vector<png_bytep> pointers(resolution_.height);
        for (int y = 0; y < resolution_.height; ++y) pointers[y] = state_->whole.get() + state_->stride * y;
        state_->Decode(pointers.data(), static_cast<uint32_t>(resolution_.height));
    }
    std::memcpy(rows, state_->whole.get() + state_->next, size);
    state_->next += size;
}

}  // namespace tarvel

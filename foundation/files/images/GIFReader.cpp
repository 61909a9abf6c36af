#include "foundation/files/images/GIFReader.h"

#include <cstring>
#include <gif_lib.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/LZWDecoder.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

namespace {

// Far more than any real GIF has; drawing takes eight bytes for each.
constexpr int64_t MAX_GIF_PIXELS = int64_t{1} << 26;

struct Area {
    int left = 0, top = 0, width = 0, height = 0;
};

}  // namespace

struct GIFReader::State {
    InputFile::Stream file;
    GifFileType* gif = nullptr;
    int width = 0, height = 0;
    int long_code_size = 0;        // of the frame that was found last, if giflib cannot decode it
    std::vector<uint32_t> canvas;  // each pixel as four bytes: red, green, blue, alpha
    int num_frames = 0;            // passed so far
    bool ended = false;

    // What happens to the last frame's area before the next one is drawn.
    int disposal = DISPOSAL_UNSPECIFIED;
    Area area;
    std::vector<uint32_t> covered;  // what was there before it, when that comes back

    ~State() {
        int ignored = 0;
        if (gif) DGifCloseFile(gif, &ignored);
    }

    // Goes on to the next frame's description. False at the end, and where a damaged file ends.
    bool FindFrame(GraphicsControlBlock& control) {
        control = {DISPOSAL_UNSPECIFIED, false, 0, NO_TRANSPARENT_COLOR};
        while (!ended) {
            GifRecordType record = UNDEFINED_RECORD_TYPE;
            if (DGifGetRecordType(gif, &record) == GIF_ERROR || record == TERMINATE_RECORD_TYPE) break;
            if (record == IMAGE_DESC_RECORD_TYPE) {
                // The library would remember the description of every frame.
                GifFreeSavedImages(gif);
                gif->SavedImages = nullptr;
                gif->ImageCount = 0;
                if (!ReadDescription()) break;
                return true;
            }
            if (record != EXTENSION_RECORD_TYPE) continue;
            int code = 0;
            GifByteType* block = nullptr;
            if (DGifGetExtension(gif, &code, &block) == GIF_ERROR) break;
            while (block) {
                if (code == GRAPHICS_EXT_FUNC_CODE) DGifExtensionToGCB(block[0], block + 1, &control);
                if (DGifGetExtensionNext(gif, &block) == GIF_ERROR) break;
            }
        }
        ended = true;
        return false;
    }

    // giflib gives up where codes begin with more than 8 bits, although all it has not read yet are the pixels.
    bool ReadDescription() {
        long_code_size = 0;
        if (DGifGetImageDesc(gif) != GIF_ERROR) return true;
        if (std::feof(file.get()) || std::fseek(file.get(), -1, SEEK_CUR) != 0) return false;
        long_code_size = std::fgetc(file.get());
        return long_code_size > 8 && long_code_size <= LZWDecoder::MAX_CODE_SIZE;
    }

    void Dispose() {
        for (int y = 0; y < area.height; ++y) {
            uint32_t* row = &canvas[static_cast<size_t>(area.top + y) * width + area.left];
            if (disposal == DISPOSE_BACKGROUND) std::fill_n(row, area.width, 0);
            if (disposal == DISPOSE_PREVIOUS) {
                std::copy_n(&covered[static_cast<size_t>(y) * area.width], area.width, row);
            }
        }
    }

    // The part of the frame that lies on the canvas, remembered with what it covers.
    void BeginFrame(int frame_disposal) {
        const GifImageDesc& image = gif->Image;
        area.left = std::min(image.Left, width);
        area.top = std::min(image.Top, height);
        area.width = std::min(image.Width, width - area.left);
        area.height = std::min(image.Height, height - area.top);
        if (area.width == 0 || area.height == 0) area = {};
        disposal = frame_disposal;
        covered.clear();
        if (disposal != DISPOSE_PREVIOUS) return;
        for (int y = 0; y < area.height; ++y) {
            const auto row = canvas.begin() + static_cast<ptrdiff_t>(area.top + y) * width + area.left;
            covered.insert(covered.end(), row, row + area.width);
        }
    }

    // False when the data ends or breaks off early.
    bool Draw(int transparent_color) {
        const GifImageDesc& image = gif->Image;
        const ColorMapObject* colors = image.ColorMap ? image.ColorMap : gif->SColorMap;
        std::array<uint32_t, 256> pixels;
        for (int i = 0; i < 256; ++i) {
            const auto level = static_cast<uint8_t>(i);
            GifColorType color = {level, level, level};
            if (colors) color = i < colors->ColorCount ? colors->Colors[i] : GifColorType{0, 0, 0};
            const uint8_t bytes[] = {color.Red, color.Green, color.Blue, 255};
            std::memcpy(&pixels[i], bytes, sizeof bytes);
        }

        std::vector<GifPixelType> line(image.Width);
        bool has_more = true;
        const auto read_block = [&]() -> std::span<const uint8_t> {
            GifByteType* block = nullptr;  // its size, then its bytes
            has_more = has_more && DGifGetCodeNext(gif, &block) != GIF_ERROR && block;
            return has_more ? std::span<const uint8_t>(block + 1, block[0]) : std::span<const uint8_t>();
        };
        std::optional<LZWDecoder> decoder;
        if (long_code_size > 0) decoder.emplace(long_code_size, read_block);

        const auto draw_line = [&](int y) {
            if (decoder ? !decoder->Read(line) : DGifGetLine(gif, line.data(), image.Width) == GIF_ERROR) return false;
            if (y >= area.height) return true;
            uint32_t* row = &canvas[static_cast<size_t>(area.top + y) * width + area.left];
            for (int x = 0; x < area.width; ++x) {
                if (line[x] != transparent_color) row[x] = pixels[line[x]];
            }
            return true;
        };
        using Pass = std::pair<int, int>;  // its first row, and the steps to the next ones
        for (auto [first, step] :
             image.Interlace ? std::vector<Pass>{{0, 8}, {4, 8}, {2, 4}, {1, 2}} : std::vector<Pass>{{0, 1}}) {
            for (int y = first; y < image.Height; y += step) {
                if (!draw_line(y)) return false;
            }
        }
        while (decoder && has_more) read_block();  // up to the next frame, as giflib does
        return true;
    }
};

GIFReader::GIFReader(const std::filesystem::path& path) : state_(new State) {
    state_->file = InputFile(path).MakeStream();
    const auto read = [](GifFileType* gif, GifByteType* buffer, int size) {
        return static_cast<int>(std::fread(buffer, 1, size, static_cast<std::FILE*>(gif->UserData)));
    };
    int error = 0;
    state_->gif = DGifOpen(state_->file.get(), read, &error);
    if (!state_->gif) throw MimeException(MALFORMED_IMAGE);
    state_->width = state_->gif->SWidth;
    state_->height = state_->gif->SHeight;
    const int64_t pixels = int64_t{state_->width} * state_->height;
    if (pixels == 0) throw MimeException(MALFORMED_IMAGE);
    if (pixels > MAX_GIF_PIXELS) throw MimeException(TOO_LARGE_IMAGE);
}

GIFReader::~GIFReader() = default;

Resolution GIFReader::GetResolution() const {
    return {state_->width, state_->height};
}

std::optional<PixelArray> GIFReader::ReadFrame() {
    GraphicsControlBlock control;
    if (!state_->FindFrame(control)) return {};
    if (state_->canvas.empty()) state_->canvas.resize(static_cast<size_t>(state_->width) * state_->height);
    state_->Dispose();
    state_->BeginFrame(control.DisposalMode);
    if (!state_->Draw(control.TransparentColor)) {
        state_->ended = true;
        if (state_->num_frames == 0 && !TruncatedImagesLoad()) throw MimeException(MALFORMED_IMAGE);
    }
    ++state_->num_frames;
    return MakePixelArrayFromRGBA(reinterpret_cast<const uint8_t*>(state_->canvas.data()), GetResolution());
}

std::optional<int> GIFReader::SkipFrame() {
    GraphicsControlBlock control;
    if (!state_->FindFrame(control)) return {};
    int size = 0;
    GifByteType* block = nullptr;
    int result = DGifGetCode(state_->gif, &size, &block);
    while (result != GIF_ERROR && block) result = DGifGetCodeNext(state_->gif, &block);
    if (result == GIF_ERROR) state_->ended = true;
    ++state_->num_frames;
    return control.DelayTime * 10;
}

}  // namespace tarvel

#include <webp/decode.h>
#include <webp/demux.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

namespace {

constexpr size_t MAX_FILE_SIZE = size_t{1} << 30;  // the largest possible picture, hardly compressed

// The first frame of an animation with its place on the canvas; a still picture is one frame that fills it.
struct Frame {
    WebPData data = {};
    int left = 0, top = 0;
    bool covers_canvas = true;
};

Frame FindFirstFrame(const WebPData& file, Resolution canvas) {
    const std::unique_ptr<WebPDemuxer, decltype(&WebPDemuxDelete)> demuxer(WebPDemux(&file), WebPDemuxDelete);
    WebPIterator iterator;
    if (!demuxer || !WebPDemuxGetFrame(demuxer.get(), 1, &iterator)) throw MimeException(MALFORMED_IMAGE);
    Frame frame = {iterator.fragment, iterator.x_offset, iterator.y_offset,
                   iterator.width == canvas.width && iterator.height == canvas.height};
    const bool fits = iterator.x_offset >= 0 && iterator.y_offset >= 0 &&
                      iterator.width <= canvas.width - iterator.x_offset &&
                      iterator.height <= canvas.height - iterator.y_offset;
    WebPDemuxReleaseIterator(&iterator);
    if (!fits) throw MimeException(MALFORMED_IMAGE);
    return frame;
}

}  // namespace

PixelArray DecodeWebP(const std::filesystem::path& path, PictureMemory& memory) {
    const InputFile file(path);
    const auto bytes = file.ReadAt(0, MAX_FILE_SIZE);
    WebPBitstreamFeatures features;
    if (WebPGetFeatures(bytes.data(), bytes.size(), &features) != VP8_STATUS_OK) throw MimeException(MALFORMED_IMAGE);
    memory.Reserve({features.width, features.height});

    Frame frame = {{bytes.data(), bytes.size()}};
    if (features.has_animation) frame = FindFirstFrame(frame.data, {features.width, features.height});
    const int channels = features.has_alpha || !frame.covers_canvas ? 4 : 3;
    const size_t stride = static_cast<size_t>(features.width) * channels;
    const size_t size = stride * features.height;
    const auto canvas = AllocateEmptyPixels(size);
    const size_t start = stride * frame.top + static_cast<size_t>(frame.left) * channels;
    const auto decode = channels == 4 ? WebPDecodeRGBAInto : WebPDecodeRGBInto;
    if (!decode(frame.data.bytes, frame.data.size, canvas.get() + start, size - start, static_cast<int>(stride))) {
        throw MimeException(MALFORMED_IMAGE);
    }
    return {{features.width, features.height}, channels, canvas};
}

}  // namespace tarvel

#include "foundation/files/video/SWFHeader.h"

#include <cmath>
#include <lzma.h>
#include <zlib.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/reading/ByteReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

namespace {

// The longest frame rectangle takes 17 bytes, the rate and the count of frames 4.
constexpr size_t BODY_SIZE = 32;
constexpr size_t PACKED_SIZE = 65536;

std::vector<uint8_t> UnpackZlib(std::span<uint8_t> packed) {
    std::vector<uint8_t> body(BODY_SIZE);
    z_stream stream = {};
    stream.next_in = packed.data();
    stream.avail_in = static_cast<unsigned>(packed.size());
    stream.next_out = body.data();
    stream.avail_out = static_cast<unsigned>(body.size());
    if (inflateInit(&stream) != Z_OK) throw std::bad_alloc();
    inflate(&stream, Z_SYNC_FLUSH);
    inflateEnd(&stream);
    body.resize(body.size() - stream.avail_out);
    return body;
}

// Flash leaves out the size that the format's own header gives after the 5 bytes of its settings.
std::vector<uint8_t> UnpackLZMA(std::span<const uint8_t> packed) {
    if (packed.size() < 5) return {};
    std::vector<uint8_t> whole(packed.begin(), packed.begin() + 5);
    whole.insert(whole.end(), 8, 0xFF);  // unknown
    whole.insert(whole.end(), packed.begin() + 5, packed.end());

    std::vector<uint8_t> body(BODY_SIZE);
    lzma_stream stream = LZMA_STREAM_INIT;
    stream.next_in = whole.data();
    stream.avail_in = whole.size();
    stream.next_out = body.data();
    stream.avail_out = body.size();
    constexpr uint64_t max_memory = 256 << 20;
    if (lzma_alone_decoder(&stream, max_memory) != LZMA_OK) throw std::bad_alloc();
    while (stream.avail_out && lzma_code(&stream, LZMA_RUN) == LZMA_OK) {
    }
    body.resize(body.size() - stream.avail_out);
    lzma_end(&stream);
    return body;
}

class BitReader {
public:
    explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    // The most significant bit first.
    uint32_t Read(int count) {
        uint32_t number = 0;
        for (int i = 0; i < count; ++i, ++position_) {
            number = number << 1 | (bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
        }
        return number;
    }
    int ReadSigned(int count) {
        const uint32_t number = Read(count);
        const bool negative = count > 0 && number >> (count - 1);
        return static_cast<int>(negative ? int64_t{number} - (int64_t{1} << count) : int64_t{number});
    }

    size_t GetNextWholeByte() const { return (position_ + 7) / 8; }

private:
    std::span<const uint8_t> bytes_;
    size_t position_ = 0;  // bits
};

}  // namespace

SWFHeader SWFHeader::parse(const std::filesystem::path& path) {
    auto file = InputFile(path).ReadAt(0, PACKED_SIZE);
    return parse(file);
}

SWFHeader SWFHeader::parse(std::span<uint8_t> start) {
    const std::string signature(start.begin(),
                                start.begin() + static_cast<ptrdiff_t>(std::min<size_t>(start.size(), 3)));
    if (signature != "FWS" && signature != "CWS" && signature != "ZWS") {
        throw MimeException("Invalid SWF signature: " + signature);
    }
    SWFHeader header;
    header.compressed = signature != "FWS";
    header.version = static_cast<int>(ReadNumber(start, 3, 1, false));
    header.size = ReadNumber(start, 4, 4, false);

    const auto packed = start.subspan(std::min<size_t>(start.size(), signature == "ZWS" ? 12 : 8));
    std::vector<uint8_t> body;
    if (signature == "FWS") body.assign(packed.begin(), packed.end());
    if (signature == "CWS") body = UnpackZlib(packed);
    if (signature == "ZWS") body = UnpackLZMA(packed);
    const size_t num_bits = body.empty() ? 0 : body[0] >> 3;
    const size_t rectangle_size = (5 + 4 * num_bits + 7) / 8;
    if (body.size() < rectangle_size + 4) throw MimeException("The flash file's header is damaged!");

    BitReader reader(body);
    const int length = static_cast<int>(reader.Read(5));
    for (int* side : {&header.xmin, &header.xmax, &header.ymin, &header.ymax}) {
        *side = static_cast<int>(std::floor(reader.ReadSigned(length) / 20.0));  // 20 units in a pixel
    }
    header.width = header.xmax - header.xmin;
    header.height = header.ymax - header.ymin;
    header.fps = static_cast<int>(ReadNumber(body, rectangle_size + 1, 1, false));
    header.frames = static_cast<int>(ReadNumber(body, rectangle_size + 2, 2, false));
    return header;
}

}  // namespace tarvel

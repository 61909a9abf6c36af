#include "client/downloader/network/ContentUnpacker.h"

#include <new>

#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// As zlib's "window bits".
constexpr int GZIP_OR_ZLIB = MAX_WBITS + 32;
constexpr int WITHOUT_HEADER = -MAX_WBITS;  // what some servers call "deflate"

}  // namespace

bool ContentUnpacker::Knows(std::string_view encoding) {
    const std::string name = ToLower(encoding);
    return name == "gzip" || name == "x-gzip" || name == "deflate";
}

ContentUnpacker::ContentUnpacker() {
    if (inflateInit2(&stream_, GZIP_OR_ZLIB) != Z_OK) throw std::bad_alloc();
}

ContentUnpacker::~ContentUnpacker() {
    inflateEnd(&stream_);
}

bool ContentUnpacker::Unpack(std::string_view packed, const std::function<void(std::string_view)>& take) {
    if (packed.empty()) return true;
    auto* bytes = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    const bool is_first = stream_.total_in == 0;
    stream_.next_in = bytes;
    stream_.avail_in = static_cast<uInt>(packed.size());
    do {
        char piece[65536];
        stream_.next_out = reinterpret_cast<Bytef*>(piece);
        stream_.avail_out = sizeof piece;
        int result = has_ended_ ? Z_DATA_ERROR : inflate(&stream_, Z_NO_FLUSH);
        if (result == Z_DATA_ERROR && is_first && stream_.total_out == 0) {
            inflateReset2(&stream_, WITHOUT_HEADER);
            stream_.next_in = bytes;
            stream_.avail_in = static_cast<uInt>(packed.size());
            result = inflate(&stream_, Z_NO_FLUSH);
        }
        if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) return false;
        has_ended_ = result == Z_STREAM_END;
        take({piece, sizeof piece - stream_.avail_out});
    } while (stream_.avail_in > 0 || (stream_.avail_out == 0 && !has_ended_));
    return true;
}

}  // namespace tarvel::client

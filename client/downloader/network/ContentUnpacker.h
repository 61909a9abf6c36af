#pragma once

#include <functional>
#include <string_view>
#include <zlib.h>

namespace tarvel::client {

// Unpacks the body of an HTTP answer as it comes, and knows whether it broke off. For one thread at a time.
class ContentUnpacker {
public:
    // Whether it can unpack a body with this "Content-Encoding".
    static bool Knows(std::string_view encoding);

    ContentUnpacker();
    ~ContentUnpacker();
    ContentUnpacker(const ContentUnpacker&) = delete;
    ContentUnpacker& operator=(const ContentUnpacker&) = delete;

    // Gives what the bytes unpack to in pieces, of which a few bytes can hold thousands. Returns false for data that is
    // not packed as its header says, also behind the end of what is.
    [[nodiscard]] bool Unpack(std::string_view packed, const std::function<void(std::string_view piece)>& take);

    // An empty body is complete, too.
    bool IsComplete() const { return has_ended_ || stream_.total_in == 0; }

private:
    z_stream stream_ = {};
    bool has_ended_ = false;
};

}  // namespace tarvel::client

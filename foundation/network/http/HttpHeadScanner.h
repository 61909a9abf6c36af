#pragma once

#include <cstdint>
#include <string_view>

namespace tarvel {

// What went wrong with a request before a handler saw it; ends the connection.
struct HttpBadRequest {
    int status;
    const char* text;
};

// Finds the end of one request's head as it arrives, and refuses a head whose parsing would cost too much memory. Only
// a few large heads may exist in the process at a time; this one counts until the scanner is destroyed.
class HttpHeadScanner {
public:
    static constexpr uint32_t MAX_SIZE = 1048576;  // a query may list thousands of hashes

    HttpHeadScanner() = default;
    ~HttpHeadScanner();
    HttpHeadScanner(const HttpHeadScanner&) = delete;
    HttpHeadScanner& operator=(const HttpHeadScanner&) = delete;

    // Takes all bytes received so far. Throws HttpBadRequest.
    bool IsComplete(std::string_view received);

private:
    void CheckSize(size_t size);

    size_t scanned_ = 0;
    size_t line_start_ = 0;
    int num_lines_ = 0;
    bool is_large_ = false;
};

}  // namespace tarvel

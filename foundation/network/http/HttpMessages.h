#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel {

class TemporaryFile;

// Names and values in the order of the message. Names ignore case.
using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

// What a caller sent after the headers. Little is kept in memory; more goes to a temporary file, however large it is.
// Copies share the file, which is deleted when the last of them goes: work that still reads it keeps it alive.
class HttpBody {
public:
    HttpBody() = default;
    // Names the folder of the temporary file of a large body. An empty path means that of the process.
    explicit HttpBody(std::filesystem::path folder) : folder_(std::move(folder)) {}

    void Append(std::span<const char> bytes);      // throws when the disk has no room
    void Skip(uint64_t bytes) { size_ += bytes; }  // counts what is not kept

    uint64_t size() const { return size_; }

    // Returns the whole body. Throws BadRequestException when it is larger than the limit.
    std::string Read(uint64_t limit) const;

    // Returns the whole body as a temporary file, which the caller may change in place. A body that was small enough
    // for the memory gets its file now, in this folder.
    std::shared_ptr<TemporaryFile> GetFile(const std::filesystem::path& folder);

    // Whether appending this many bytes would write to the disk, which may block.
    bool WouldUseDisk(size_t more) const;

private:
    void MoveToFile(const std::filesystem::path& folder);

    std::filesystem::path folder_;
    uint64_t size_ = 0;
    std::string start_;  // empty once there is a file
    std::shared_ptr<TemporaryFile> file_;
};

// A request as it came.
struct HttpRequest {
    std::string method;
    std::string path;   // as sent, without the query
    std::string query;  // as sent; it may carry keys and is never logged
    HttpHeaders headers;
    std::string client_address;  // an IPv4 address, such as 127.0.0.1
    int local_port = 0;
    std::optional<std::string_view> GetHeader(std::string_view name) const;  // the first of that name

    // Whether the caller has hung up: its answer has no reader.
    std::function<bool()> is_disconnected = [] { return false; };
};

struct HttpAnswer {
    int status = 200;     // 0: the caller has hung up, and nothing is sent
    HttpHeaders headers;  // all but "Date" and "Connection", which the server adds
    std::string body;
    FileDescriptor file;  // sent after the body, from its position
    uint64_t file_size = 0;
    std::function<void()> when_finished;  // called on a worker when the answer has been sent, or could not be
};

std::string ToHttpDate(int64_t timestamp);  // Thu, 01 Jan 1970 00:00:00 GMT

}  // namespace tarvel

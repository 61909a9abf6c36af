#include "foundation/network/http/HttpMessages.h"

#include <cerrno>
#include <cstring>
#include <ctime>
#include <strings.h>
#include <unistd.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel {

namespace {

void Store(TemporaryFile& file, std::string_view bytes) {
    if (!file.handle().WriteAll(bytes))
        throw ServerException(std::string("The server could not store the request: ") + strerror(errno));
}

}  // namespace

void HttpBody::Append(std::span<const char> bytes) {
    if (WouldUseDisk(bytes.size())) {
        MoveToFile(folder_);
        Store(*file_, {bytes.data(), bytes.size()});
    } else {
        start_.append(bytes.data(), bytes.size());
    }
    size_ += bytes.size();
}

bool HttpBody::WouldUseDisk(size_t more) const {
    return file_ || start_.size() + more > READ_BLOCK_SIZE;
}

void HttpBody::MoveToFile(const std::filesystem::path& folder) {
    if (file_) return;
    file_ = std::make_shared<TemporaryFile>(GetTempPath({}, folder));
    Store(*file_, start_);
    start_ = {};
}

std::string HttpBody::Read(uint64_t limit) const {
    if (size_ > limit) throw BadRequestException("The request is too large!");
    if (!file_) return start_;
    std::string bytes(size_, '\0');
    size_t filled = 0;
    while (filled < bytes.size()) {
        ssize_t count = pread(file_->handle().get(), &bytes[filled], bytes.size() - filled, static_cast<off_t>(filled));
        if (count <= 0) throw ServerException("The request could not be read again!");
        filled += static_cast<size_t>(count);
    }
    return bytes;
}

std::shared_ptr<TemporaryFile> HttpBody::GetFile(const std::filesystem::path& folder) {
    MoveToFile(folder);
    return file_;
}

std::optional<std::string_view> HttpRequest::GetHeader(std::string_view name) const {
    for (const auto& [other, value] : headers) {
        if (other.size() == name.size() && strncasecmp(other.data(), name.data(), name.size()) == 0) return value;
    }
    return std::nullopt;
}

std::string ToHttpDate(int64_t timestamp) {
    constexpr const char* days[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    time_t time = timestamp;
    tm gmt = {};
    gmtime_r(&time, &gmt);
    char text[64];
    snprintf(text, sizeof(text), "%s, %02d %s %04d %02d:%02d:%02d GMT", days[gmt.tm_wday], gmt.tm_mday,
             months[gmt.tm_mon], gmt.tm_year + 1900, gmt.tm_hour, gmt.tm_min, gmt.tm_sec);
    return text;
}

}  // namespace tarvel

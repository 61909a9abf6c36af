#include "foundation/files/reading/InputFile.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"

namespace tarvel {

InputFile::InputFile(const std::filesystem::path& path)
    : file_(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY)) {
    struct stat status = {};
    if (!file_ || fstat(file_.get(), &status) != 0) {
        throw FileMissingException(
            fmt::format("The file \"{}\" could not be opened: {}", path.string(), strerror(errno)));
    }
    if (!S_ISREG(status.st_mode))
        throw FileMissingException(fmt::format("\"{}\" is not a regular file!", path.string()));
    size_ = status.st_size;
    modified_time_ = status.st_mtime;
}

size_t InputFile::ReadAt(int64_t offset, std::span<uint8_t> buffer) const {
    size_t filled = 0;
    while (filled < buffer.size()) {
        const ssize_t count =
            pread(file_.get(), buffer.data() + filled, buffer.size() - filled, offset + static_cast<int64_t>(filled));
        if (count > 0) {
            filled += static_cast<size_t>(count);
        } else if (count == 0) {
            break;
        } else if (errno != EINTR) {
            throw TarvelException(std::string("A file could not be read: ") + strerror(errno));
        }
    }
    return filled;
}

std::vector<uint8_t> InputFile::ReadAt(int64_t offset, size_t size) const {
    std::vector<uint8_t> bytes(static_cast<size_t>(
        std::clamp<int64_t>(size_ - offset, 0, static_cast<int64_t>(std::min<size_t>(size, INT64_MAX)))));
    bytes.resize(ReadAt(offset, bytes));
    return bytes;
}

InputFile::Stream InputFile::MakeStream() && {
    Stream stream(fdopen(file_.get(), "rb"));
    if (!stream) throw TarvelException(std::string("A file could not be read: ") + strerror(errno));
    file_.Release();
    std::setvbuf(stream.get(), nullptr, _IOFBF, 65536);
    return stream;
}

}  // namespace tarvel

#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <span>
#include <vector>

#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel {

// A regular file opened for reading. Throws FileMissingException for anything else: a pipe or a device could make the
// reader wait for ever.
class InputFile {
public:
    explicit InputFile(const std::filesystem::path& path);

    int64_t GetSize() const { return size_; }
    int64_t GetModifiedTime() const { return modified_time_; }

    // Fewer bytes than asked for come only at the file's end. Throws TarvelException when the disk fails.
    size_t ReadAt(int64_t offset, std::span<uint8_t> buffer) const;
    std::vector<uint8_t> ReadAt(int64_t offset, size_t size) const;

    // MakeStream gives a FILE for C libraries, and consumes this object.
    struct StreamCloser {
        void operator()(std::FILE* stream) const { std::fclose(stream); }
    };
    using Stream = std::unique_ptr<std::FILE, StreamCloser>;
    Stream MakeStream() &&;

private:
    FileDescriptor file_;
    int64_t size_ = 0;
    int64_t modified_time_ = 0;
};

}  // namespace tarvel

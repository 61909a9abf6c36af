#pragma once

#include <cerrno>
#include <string_view>
#include <unistd.h>
#include <utility>

namespace tarvel {

// An open file, pipe or socket of the system, closed with this object. False when there is none.
class FileDescriptor {
public:
    FileDescriptor() = default;
    explicit FileDescriptor(int descriptor) : descriptor_(descriptor) {}
    ~FileDescriptor() { Close(); }
    FileDescriptor(FileDescriptor&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
    FileDescriptor& operator=(FileDescriptor&& other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        return *this;
    }

    explicit operator bool() const { return descriptor_ >= 0; }
    int get() const { return descriptor_; }
    int Release() { return std::exchange(descriptor_, -1); }  // the caller closes it

    // Returns whether all bytes were written; errno tells why not.
    bool WriteAll(std::string_view bytes) const {
        while (!bytes.empty()) {
            const ssize_t count = write(descriptor_, bytes.data(), bytes.size());
            if (count < 0 && errno != EINTR) return false;
            if (count > 0) bytes.remove_prefix(static_cast<size_t>(count));
        }
        return true;
    }

    // Returns whether all writes succeeded. A network file system may report a full disk only now.
    bool Close() {
        int descriptor = std::exchange(descriptor_, -1);
        return descriptor < 0 || close(descriptor) == 0;
    }

private:
    int descriptor_ = -1;
};

}  // namespace tarvel

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace tarvel {

struct Resolution {
    int width = 0;
    int height = 0;

    friend bool operator==(const Resolution&, const Resolution&) = default;
};

// A decoded picture: 8 bits a channel, rows from top to bottom without gaps, each pixel as red, green, blue and, where
// the picture has transparency, alpha. The pixels never change, so copies share them and any thread may read them.
class PixelArray {
public:
    PixelArray() = default;
    // The data holds width * height * channels bytes and is kept as long as any copy needs it.
    PixelArray(Resolution resolution, int channels, std::shared_ptr<const uint8_t[]> data)
        : resolution_(resolution), channels_(channels), data_(std::move(data)) {}

    explicit operator bool() const { return data_ != nullptr; }

    Resolution GetResolution() const { return resolution_; }
    int GetNumChannels() const { return channels_; }  // 3 or 4

    const uint8_t* data() const { return data_.get(); }
    size_t size() const { return static_cast<size_t>(resolution_.width) * resolution_.height * channels_; }

private:
    Resolution resolution_;
    int channels_ = 0;
    std::shared_ptr<const uint8_t[]> data_;
};

// Allocates an uninitialised pixel buffer that is fast to fill even when it is large.
std::shared_ptr<uint8_t[]> AllocatePixels(size_t size);
// Allocates a zeroed buffer. Its pages are committed only when written, so a file that merely claims a size costs
// nothing.
std::shared_ptr<uint8_t[]> AllocateEmptyPixels(size_t size);

}  // namespace tarvel

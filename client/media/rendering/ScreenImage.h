#pragma once

#include <cstdint>
#include <memory>

#include "client/media/rendering/ViewerResize.h"
#include "foundation/files/images/PixelArray.h"

namespace tarvel::client {

// A part of a zoomed picture in the pixel format of the screen, so that a window draws it with a plain copy: 32 bits a
// pixel as blue, green, red and premultiplied alpha. Copies share the pixels. Not thread-safe, but a worker may make
// one and hand it to the GUI thread.
class ScreenImage {
public:
    explicit operator bool() const { return data_ != nullptr; }

    // `pixels` are the part `part` of a picture whose whole size is `target`. Reuses its memory when it can.
    void Assign(const PixelArray& pixels, Resolution target, PixelRect part);
    bool Covers(Resolution target, PixelRect part) const;

    Resolution GetTarget() const { return target_; }
    PixelRect GetPart() const { return part_; }
    bool HasAlpha() const { return has_alpha_; }
    const uint8_t* data() const { return data_.get(); }

private:
    Resolution target_;
    PixelRect part_;
    bool has_alpha_ = false;
    std::shared_ptr<uint8_t[]> data_;
};

}  // namespace tarvel::client

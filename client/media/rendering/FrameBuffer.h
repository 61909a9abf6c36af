#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>

#include "client/media/rendering/TarvelBitmap.h"

namespace tarvel::client {

// The rendered frames of a video around the one being shown, and the choice of what to render next. The window is a
// ring over the frame indices: it may wrap from the last frame to the first. Not thread-safe.
class FrameBuffer {
public:
    struct Indices {
        int64_t start;
        int64_t last_rendered;
        int64_t end;
        bool operator==(const Indices&) const = default;
    };

    // Keeps about `memory` bytes of frames: two thirds behind the current frame and one third ahead.
    FrameBuffer(int64_t num_frames, double duration_ms, Resolution frame_size, int64_t memory);

    void MoveTo(int64_t ideal_frame);  // ignores an index that the video does not have

    // The frame to render next, given the one that the decoder would produce without seeking. No value when the window
    // is full.
    std::optional<int64_t> ChooseNext(int64_t decoder_position) const;
    void Store(int64_t index, TarvelBitmapPtr frame);

    TarvelBitmapPtr Find(int64_t index) const;  // null when it is not rendered
    std::optional<Indices> GetIndices() const;  // no value before the first frame is rendered
    void Clear() { frames_.clear(); }

private:
    int64_t Offset(int64_t index) const { return (index - start_ + num_frames_) % num_frames_; }  // from the start
    bool InWindow(int64_t index) const { return start_ >= 0 && Offset(index) <= Offset(end_); }
    std::optional<int64_t> FindMissing(int64_t first_offset) const;

    const int64_t num_frames_;
    int64_t behind_;
    int64_t ahead_;

    int64_t start_ = -1;
    int64_t end_ = -1;
    int64_t ideal_frame_ = 0;
    int64_t last_rendered_ = -1;
    std::unordered_map<int64_t, TarvelBitmapPtr> frames_;  // all within the window
};

}  // namespace tarvel::client

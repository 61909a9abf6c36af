#include "client/media/rendering/FrameBuffer.h"

#include <algorithm>

namespace tarvel::client {

FrameBuffer::FrameBuffer(int64_t num_frames, double duration_ms, Resolution frame_size, int64_t memory)
    : num_frames_(num_frames) {
    int64_t length = memory / (int64_t{3} * frame_size.width * frame_size.height);
    // A video that does not fit is streamed, for which three seconds of frames are enough.
    const auto frames = static_cast<double>(num_frames);
    const auto cap = static_cast<int64_t>(std::max(48.0, std::min(frames / (duration_ms / 3000), frames)));
    if (cap < length && length < num_frames) length = cap;
    behind_ = std::max<int64_t>(length * 2 / 3, 1);
    ahead_ = std::max<int64_t>(length / 3, 1);
}

void FrameBuffer::MoveTo(int64_t ideal_frame) {
    if (ideal_frame < 0 || ideal_frame >= num_frames_) return;
    ideal_frame_ = ideal_frame;
    if (num_frames_ <= behind_ + 1 + ahead_) {
        start_ = 0;
        end_ = num_frames_ - 1;
        return;
    }
    const int64_t ideal_start = std::max<int64_t>(ideal_frame - behind_, 0);
    const int64_t ideal_end = (ideal_frame + ahead_) % num_frames_;
    if (!InWindow(ideal_frame)) {
        // After a seek the wanted frame is decoded first. Those before it are rendered only for a user who steps back.
        const bool steps_back = start_ >= 0 && num_frames_ - Offset(ideal_frame) <= behind_;
        start_ = steps_back ? ideal_start : ideal_frame;
        end_ = ideal_end;
    } else {
        // The window only moves forward, so that stepping back within it renders nothing again. Its start waits for
        // the decoder unless that would let the window grow to twice its size.
        const bool start_is_behind = Offset(ideal_start) <= Offset(ideal_frame);
        const bool far_behind = Offset(ideal_frame) > 2 * behind_ || Offset(ideal_frame) + ahead_ >= num_frames_;
        if (start_is_behind && (frames_.contains(ideal_start) || far_behind)) start_ = ideal_start;
        if (Offset(ideal_frame) + ahead_ > Offset(end_)) end_ = ideal_end;
    }
    std::erase_if(frames_, [this](const auto& frame) { return !InWindow(frame.first); });
}

std::optional<int64_t> FrameBuffer::FindMissing(int64_t first_offset) const {
    for (int64_t offset = first_offset; offset <= Offset(end_); ++offset) {
        const int64_t index = (start_ + offset) % num_frames_;
        if (!frames_.contains(index)) return index;
    }
    return std::nullopt;
}

std::optional<int64_t> FrameBuffer::ChooseNext(int64_t decoder_position) const {
    if (start_ < 0 || std::ssize(frames_) == Offset(end_) + 1) return std::nullopt;
    // Seeking is slow, so the decoder reads on for as long as that leads to a frame that is wanted.
    const bool passed_ideal = !frames_.contains(ideal_frame_) && Offset(decoder_position) > Offset(ideal_frame_);
    if (InWindow(decoder_position) && !passed_ideal && FindMissing(Offset(decoder_position))) return decoder_position;
    return FindMissing(0);
}

void FrameBuffer::Store(int64_t index, TarvelBitmapPtr frame) {
    last_rendered_ = index;
    if (InWindow(index)) frames_.try_emplace(index, std::move(frame));
}

TarvelBitmapPtr FrameBuffer::Find(int64_t index) const {
    const auto found = frames_.find(index);
    return found == frames_.end() ? nullptr : found->second;
}

std::optional<FrameBuffer::Indices> FrameBuffer::GetIndices() const {
    if (last_rendered_ < 0) return std::nullopt;
    return Indices{start_, std::ssize(frames_) == Offset(end_) + 1 ? end_ : last_rendered_, end_};
}

}  // namespace tarvel::client

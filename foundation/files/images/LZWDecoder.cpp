#include "foundation/files/images/LZWDecoder.h"

namespace tarvel {

LZWDecoder::LZWDecoder(int code_size, Source source) : source_(std::move(source)), clear_code_(1 << code_size) {
    Clear();
}

bool LZWDecoder::Read(std::span<uint8_t> pixels) {
    for (uint8_t& pixel : pixels) {
        if (string_size_ == 0 && !ReadString()) return false;
        pixel = string_[--string_size_];
    }
    return true;
}

bool LZWDecoder::ReadString() {
    int code = ReadCode();
    for (; code == clear_code_; code = ReadCode()) Clear();
    const int end_code = clear_code_ + 1;
    const bool is_new = code == num_codes_;  // the code that is defined by this very string
    if (code < 0 || code == end_code || code > num_codes_ || (is_new && previous_code_ < 0)) return false;

    if (is_new) string_[string_size_++] = first_pixel_;
    int rest = is_new ? previous_code_ : code;
    for (; rest > end_code; rest = prefixes_[rest]) string_[string_size_++] = last_pixels_[rest];
    first_pixel_ = string_[string_size_++] = static_cast<uint8_t>(rest);

    if (previous_code_ >= 0 && num_codes_ < MAX_CODES) {
        prefixes_[num_codes_] = static_cast<uint16_t>(previous_code_);
        last_pixels_[num_codes_] = first_pixel_;
        ++num_codes_;
        if (num_codes_ == 1 << code_length_ && code_length_ < MAX_BITS) ++code_length_;
    }
    previous_code_ = code;
    return true;
}

int LZWDecoder::ReadCode() {
    while (num_bits_ < code_length_) {
        if (bytes_.empty()) bytes_ = source_();
        if (bytes_.empty()) return -1;
        bits_ |= uint32_t{bytes_.front()} << num_bits_;
        num_bits_ += 8;
        bytes_ = bytes_.subspan(1);
    }
    const uint32_t code = bits_ & ((1U << code_length_) - 1);
    bits_ >>= code_length_;
    num_bits_ -= code_length_;
    return static_cast<int>(code);
}

void LZWDecoder::Clear() {
    num_codes_ = clear_code_ + 2;
    code_length_ = 1;
    while (1 << code_length_ < num_codes_) ++code_length_;
    previous_code_ = -1;
}

}  // namespace tarvel

#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>

namespace tarvel {

// Unpacks the pixels of a GIF frame whose codes begin with more than 8 bits: giflib refuses it, but all other programs
// show it. For one thread at a time.
class LZWDecoder {
public:
    static constexpr int MAX_CODE_SIZE = 11;

    // Returns the next packed bytes, or none at their end.
    using Source = std::function<std::span<const uint8_t>()>;

    // The frame's code size is the number of bits that a pixel could take, from 2 to MAX_CODE_SIZE.
    LZWDecoder(int code_size, Source source);

    // Fills the buffer with the next pixels. Returns false when the data ends before that or is damaged.
    bool Read(std::span<uint8_t> pixels);

private:
    static constexpr int MAX_BITS = MAX_CODE_SIZE + 1;
    static constexpr int MAX_CODES = 1 << MAX_BITS;

    bool ReadString();
    int ReadCode();  // -1 at the end
    void Clear();

    const Source source_;
    const int clear_code_;
    std::span<const uint8_t> bytes_;
    uint32_t bits_ = 0;  // read but not used yet
    int num_bits_ = 0;

    // Each code stands for a string: that of its prefix, followed by its own last pixel.
    std::array<uint16_t, MAX_CODES> prefixes_{};
    std::array<uint8_t, MAX_CODES> last_pixels_{};
    int num_codes_ = 0;
    int code_length_ = 0;  // bits
    int previous_code_ = -1;
    uint8_t first_pixel_ = 0;  // of the previous string

    std::array<uint8_t, MAX_CODES + 1> string_{};  // what is left of the current one, backwards
    int string_size_ = 0;
};

}  // namespace tarvel

#pragma once

#include <compare>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

namespace tarvel {

// Raw bytes that are not text: hashes, keys, packed objects. A type of its own, so that bytes and the
// text that shows them (hexadecimal) are never mistaken for each other.
class Bytes {
public:
    Bytes() = default;
    explicit Bytes(std::string data) : data_(std::move(data)) {}
    Bytes(const void* data, size_t size) : data_(static_cast<const char*>(data), size) {}

    // Accepts both cases, and blanks around the digits. Throws SerialisationException for anything else.
    static Bytes FromHex(std::string_view hex);

    // Lower-case hexadecimal, two digits a byte.
    std::string ToHex() const;

    const std::string& str() const { return data_; }
    std::string_view view() const { return data_; }
    const char* data() const { return data_.data(); }
    const unsigned char* udata() const { return reinterpret_cast<const unsigned char*>(data_.data()); }
    size_t size() const { return data_.size(); }
    bool empty() const { return data_.empty(); }

    friend bool operator==(const Bytes&, const Bytes&) = default;
    friend std::strong_ordering operator<=>(const Bytes&, const Bytes&) = default;

private:
    std::string data_;
};

// The SHA-256 of a file's bytes; the name under which everything knows the file.
using Hash = Bytes;

// 32 random bytes, except for built-in services, whose keys are short fixed texts.
using ServiceKey = Bytes;

}  // namespace tarvel

template <>
struct std::hash<tarvel::Bytes> {
    size_t operator()(const tarvel::Bytes& bytes) const noexcept { return std::hash<std::string>{}(bytes.str()); }
};

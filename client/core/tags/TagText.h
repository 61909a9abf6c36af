#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace tarvel::client {

// The text of a tag as records of files hold it: as small as a pointer, never changed, and shared by its copies. Any
// thread may copy and drop it. It reads as a std::string_view.
class TagText {
public:
    TagText() = default;
    explicit TagText(std::string_view text);
    TagText(const TagText& other) : body_(other.body_) {
        if (body_) body_->owners.fetch_add(1, std::memory_order_relaxed);
    }
    TagText(TagText&& other) noexcept : body_(std::exchange(other.body_, nullptr)) {}
    TagText& operator=(TagText other) noexcept {
        std::swap(body_, other.body_);
        return *this;
    }
    ~TagText() {
        if (body_ && body_->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) Destroy(body_);
    }

    // Takes the text from those in recent use when it is there, so that files with the same tag share it.
    static TagText Shared(std::string_view text);

    std::string_view view() const {
        return body_ ? std::string_view(reinterpret_cast<const char*>(body_ + 1), body_->size) : std::string_view();
    }
    operator std::string_view() const { return view(); }
    void Prefetch() const { __builtin_prefetch(body_, 1); }  // some steps before it is read or copied, of very many
    std::string str() const { return std::string(view()); }

    friend bool operator==(const TagText& a, const TagText& b) { return a.body_ == b.body_ || a.view() == b.view(); }
    friend bool operator==(const TagText& a, std::string_view b) { return a.view() == b; }
    friend auto operator<=>(const TagText& a, const TagText& b) { return a.view() <=> b.view(); }
    friend auto operator<=>(const TagText& a, std::string_view b) { return a.view() <=> b; }

private:
    struct Body {  // the characters follow
        std::atomic<uint32_t> owners;
        uint32_t size;
    };
    static void Destroy(Body* body);

    Body* body_ = nullptr;
};

}  // namespace tarvel::client

#include "client/core/tags/TagText.h"

#include <array>
#include <cstring>
#include <functional>
#include <new>

#include "foundation/base/Mutex.h"

namespace tarvel::client {

namespace {

// The last text of each hash value. It never holds more than its slots, and needs no cleaning.
class RecentTexts {
public:
    TagText Get(std::string_view text) {
        size_t hash = std::hash<std::string_view>{}(text);
        Shard& shard = shards_[hash % shards_.size()];
        Lock lock(shard.lock);
        TagText& slot = shard.texts[hash / shards_.size() % shard.texts.size()];
        if (slot != text) slot = TagText(text);
        return slot;
    }

private:
    struct Shard {
        Mutex lock;
        std::array<TagText, 1024> texts GUARDED_BY(lock);
    };
    std::array<Shard, 64> shards_;
};

}  // namespace

TagText::TagText(std::string_view text) {
    if (text.empty()) return;
    void* memory = ::operator new(sizeof(Body) + text.size());
    body_ = new (memory) Body{1, static_cast<uint32_t>(text.size())};
    std::memcpy(body_ + 1, text.data(), text.size());
}

void TagText::Destroy(Body* body) {
    body->~Body();
    ::operator delete(body);
}

TagText TagText::Shared(std::string_view text) {
    static RecentTexts& recent = *new RecentTexts;  // outlives every thread
    return text.empty() ? TagText() : recent.Get(text);
}

}  // namespace tarvel::client

#include "client/downloader/parsing/ParsingCache.h"

#include <malloc.h>

#include "client/downloader/parsing/HtmlDocument.h"
#include "foundation/base/serialisation/WebJson.h"

namespace tarvel::client {

namespace {

constexpr size_t USUAL_PAGE_SIZE = 512 << 10;
constexpr int64_t MAX_SIZE_AT_ONCE = 4 << 20;

thread_local ParsingCache* cache_of_large_page = nullptr;

}  // namespace

ParsingCache& ParsingCache::Shared() {
    static ParsingCache cache;
    return cache_of_large_page ? *cache_of_large_page : cache;
}

template <class Pointer, class Parse>
Pointer ParsingCache::Get(const std::string& text, Pointer Entry::* field, const Parse& parse) {
    {
        Lock lock(lock_);
        if (auto found = entries_.find(text); found != entries_.end() && found->second.*field) {
            found->second.last_access = GetUptime();
            return found->second.*field;
        }
    }
    Pointer parsed = parse();  // without the lock, so that other threads need not wait
    Lock lock(lock_);
    Entry& entry = entries_[text];
    entry.last_access = GetUptime();
    entry.*field = parsed;
    if (entries_.size() > 10) Clean();
    return parsed;
}

ParsingCache::HtmlPtr ParsingCache::GetSoup(const std::string& text) {
    return Get(text, &Entry::html, [&] { return std::make_shared<const HtmlDocument>(text); });
}

ParsingCache::JsonPtr ParsingCache::GetJSON(const std::string& text) {
    return Get(text, &Entry::json, [&] { return std::make_shared<const JsonValue>(ParseWebJson(text)); });
}

void ParsingCache::CleanCache() {
    Lock lock(lock_);
    Clean();
}

void ParsingCache::Clean() {
    const double now = GetUptime();
    if (now <= next_clean_time_) return;
    std::erase_if(entries_, [now](const auto& entry) { return entry.second.last_access + 10 < now; });
    next_clean_time_ = now + 5;
}

LargePage::LargePage(const std::string& text) {
    if (cache_of_large_page || text.size() <= USUAL_PAGE_SIZE) return;
    static auto* const limit = new MemoryLimit(MAX_SIZE_AT_ONCE);  // never destroyed: threads may outlive main
    share_ = limit->Take(std::ssize(text));
    cache_of_large_page = &cache_.emplace();
}

LargePage::~LargePage() {
    if (!cache_) return;
    cache_of_large_page = nullptr;
    cache_.reset();
    malloc_trim(0);  // the allocator would keep the memory for this thread alone
}

}  // namespace tarvel::client

#include "client/downloader/parsing/ParsingCache.h"

namespace tarvel::client {

ParsingCache::JsonPtr ParsingCache::GetJSON(const std::string& text) {
    {
        Lock lock(lock_);
        if (auto found = json_.find(text); found != json_.end()) {
            found->second.last_access = GetNow();
            return found->second.parsed;
        }
    }
    auto parsed = std::make_shared<const JsonValue>(ParseJson(text));  // others need not wait for it
    Lock lock(lock_);
    json_.insert_or_assign(text, Entry{GetNow(), parsed});
    if (json_.size() > 10) Clean();
    return parsed;
}

void ParsingCache::CleanCache() {
    Lock lock(lock_);
    Clean();
}

void ParsingCache::Clean() {
    int64_t now = GetNow();
    if (now <= next_clean_time_) return;
    std::erase_if(json_, [now](const auto& entry) { return entry.second.last_access + 10 < now; });
    next_clean_time_ = now + 5;
}

}  // namespace tarvel::client

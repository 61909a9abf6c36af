#include "foundation/network/http/HttpAnyConnection.h"

#include <algorithm>
#include <sys/resource.h>
#include <unordered_map>

#include "foundation/base/Mutex.h"

namespace tarvel {

namespace {

struct Registry {
    Mutex lock;
    std::unordered_map<const HttpAnyConnection*, std::weak_ptr<HttpAnyConnection>> connections GUARDED_BY(lock);
};

Registry& GetRegistry() {
    static auto* const registry = new Registry;  // never destroyed: connections may outlive main
    return *registry;
}

// A connection may hold a second descriptor, for an upload or a file that it sends.
size_t GetMaxConnections() {
    constexpr rlim_t MOST = 4096;  // with TLS each takes some 70 KB
    rlimit limit;
    return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? std::clamp<rlim_t>(limit.rlim_cur / 3, 8, MOST) : MOST;
}

}  // namespace

HttpAnyConnection::~HttpAnyConnection() {
    Registry& registry = GetRegistry();
    Lock lock(registry.lock);
    registry.connections.erase(this);
}

void HttpAnyConnection::Register(const std::shared_ptr<HttpAnyConnection>& connection) {
    Registry& registry = GetRegistry();
    Lock lock(registry.lock);
    registry.connections[connection.get()] = connection;
}

bool HttpAnyConnection::MakeRoom() {
    std::shared_ptr<HttpAnyConnection> quietest;
    {
        Registry& registry = GetRegistry();
        Lock lock(registry.lock);
        if (registry.connections.size() < GetMaxConnections()) return true;
        const auto silent_since = [](const auto& entry) { return entry.first->silent_since_.load(); };
        quietest = std::ranges::min_element(registry.connections, {}, silent_since)->second.lock();
    }
    if (quietest && quietest->GetSilentSince()) quietest->Drop();
    return false;
}

std::optional<HttpAnyConnection::Time> HttpAnyConnection::GetSilentSince() const {
    const Time since = silent_since_;
    return since == Time::max() ? std::nullopt : std::optional(since);
}

}  // namespace tarvel

#include "foundation/network/http/HttpAnyConnection.h"

#include <algorithm>
#include <sys/resource.h>
#include <unordered_map>
#include <vector>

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
    std::vector<std::pair<Time, std::weak_ptr<HttpAnyConnection>>> silent;
    const size_t max_connections = GetMaxConnections();
    {
        Registry& registry = GetRegistry();
        Lock lock(registry.lock);
        if (registry.connections.size() < max_connections) return true;
        for (const auto& [key, connection] : registry.connections) {
            if (const auto since = key->GetSilentSince()) silent.emplace_back(*since, connection);
        }
    }
    // Several go at once. Each ends on its own thread, and waiting for them one by one would keep the callers that are
    // queued behind a flood waiting for seconds.
    const size_t count = std::min(silent.size(), std::max<size_t>(max_connections / 8, 1));
    std::ranges::partial_sort(silent, silent.begin() + count, {}, [](const auto& entry) { return entry.first; });
    for (size_t i = 0; i < count; ++i) {
        const auto connection = silent[i].second.lock();
        if (connection && connection->GetSilentSince() == silent[i].first) connection->Drop();
    }
    return false;
}

std::optional<HttpAnyConnection::Time> HttpAnyConnection::GetSilentSince() const {
    const Time since = silent_since_;
    return since == Time::max() ? std::nullopt : std::optional(since);
}

}  // namespace tarvel

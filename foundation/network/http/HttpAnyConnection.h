#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>

namespace tarvel {

// A connection of any port. The process keeps their number well below its limit of open files, so that callers cannot
// take the descriptors that the database needs. Thread-safe.
class HttpAnyConnection {
public:
    using Time = std::chrono::steady_clock::time_point;

    virtual ~HttpAnyConnection();
    virtual void Stop() = 0;  // ends it as soon as its running request is answered
    virtual void Drop() = 0;  // ends it without an answer, unless a worker has its request

    // Counts the connection until it is destroyed.
    static void Register(const std::shared_ptr<HttpAnyConnection>& connection);
    // Returns whether another connection may be accepted. If not, drops those that have been silent longest, so that a
    // later call succeeds.
    static bool MakeRoom();

protected:
    void SetWaitingForPeer(bool waiting) { silent_since_ = waiting ? Time::clock::now() : Time::max(); }
    std::optional<Time> GetSilentSince() const;  // no value while a worker has its request

private:
    std::atomic<Time> silent_since_{Time::clock::now()};
};

}  // namespace tarvel

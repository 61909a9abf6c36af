#pragma once

#include <atomic>

namespace tarvel::client {

// One attempt to log in. NetworkLoginManager makes it; the engine calls Start on a worker thread and polls IsDone.
class LoginProcess {
public:
    virtual ~LoginProcess() = default;

    // The outcome is recorded on the login entry or the service. It marks the process done even when it throws, which
    // it does only for ShutdownException.
    void Start();
    bool IsDone() const { return done_; }

protected:
    virtual void DoStart() = 0;

private:
    std::atomic<bool> done_{false};
};

}  // namespace tarvel::client

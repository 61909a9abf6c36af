#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "foundation/base/Actions.h"
#include "foundation/base/Mutex.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/ThreadSummary.h"

namespace tarvel {

// A thread that runs one function again and again, and sooner when it is woken. An error is shown and the thread goes
// on. Owned by the controller, which makes it by StartDaemon; any thread may call it.
class DAEMONWorker : public std::enable_shared_from_this<DAEMONWorker> {
public:
    struct Settings {
        double period = 3600;                                   // seconds between two runs
        double initial_wait = 3;                                // before the first
        double pre_call_wait = 0;                               // before each; a wake-up does not shorten it
        std::function<bool()> may_start = [] { return true; };  // asked every second before a run
    };

    DAEMONWorker(std::string name, std::function<void()> function, Settings settings);
    ~DAEMONWorker();  // shutdown and Join
    DAEMONWorker(const DAEMONWorker&) = delete;
    DAEMONWorker& operator=(const DAEMONWorker&) = delete;

    void Start();

    void wake();  // runs now, or again after the run that has begun
    template <class... Arguments>
    void WakeOnPubSub(Publisher& publisher, const Topic<Arguments...>& topic) {
        publisher.sub(topic, weak_from_this(), [this] { wake(); });
    }

    void shutdown();  // ends after the run that has begun
    bool WaitForEnd(double seconds) { return ended_.Wait(seconds); }
    void Join();  // after shutdown

    std::string GetName() const { return name_; }
    ThreadSummary GetSummary() const { return {name_, working_ ? "working" : "idle"}; }
    bool IsAlive() const { return thread_.joinable() && !ended_.IsSet(); }

private:
    void MainLoop();
    void RunOnce();
    void Wait(double seconds);  // ends early when woken

    const std::string name_;
    const std::function<void()> function_;
    const Settings settings_;
    ThreadRecord record_{.ends_with_view = true};
    std::atomic<bool> working_{false};
    Event wake_;
    Event ended_;
    std::thread thread_;
};

}  // namespace tarvel

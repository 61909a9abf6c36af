#include "foundation/runtime/threads/Publisher.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

namespace {

constexpr double SHUTDOWN_CHECK_PERIOD = 0.5;  // seconds

// Moves the subscriptions without a subscriber out of the list. The caller lets go of them without the lock, as what
// they hold may have a destructor that publishes.
template <class Subscriptions>
void TakeDead(Subscriptions& subscriptions, Subscriptions& dead) {
    size_t living = 0;
    for (auto& subscription : subscriptions) {
        if (subscription->owner.expired())
            dead.push_back(std::move(subscription));
        else
            std::swap(subscriptions[living++], subscription);
    }
    subscriptions.resize(living);
}

}  // namespace

void Publisher::Subscribe(const void* topic, std::weak_ptr<const void> owner, std::function<void(const void*)> call) {
    auto subscription = std::make_shared<const Subscription>(std::move(owner), std::move(call));
    Subscriptions dead;
    Lock lock(lock_);
    auto& subscriptions = subscriptions_[topic];
    // Looking for the dead only when the list would grow keeps this cheap and the list in proportion to the living.
    if (subscriptions.size() == subscriptions.capacity()) TakeDead(subscriptions, dead);
    subscriptions.push_back(std::move(subscription));
}

void Publisher::Publish(Message message) {
    {
        Lock lock(lock_);
        if (!closed_) {
            pending_.push_back(std::move(message));
            changed_.NotifyAll();
            return;
        }
    }
    for (const auto& subscription : GetSubscriptions(message.topic)) subscription->call(message.arguments.get());
}

Publisher::Subscriptions Publisher::GetSubscriptions(const void* topic) {
    Subscriptions dead;
    Lock lock(lock_);
    auto found = subscriptions_.find(topic);
    if (found == subscriptions_.end()) return {};
    TakeDead(found->second, dead);
    if (!found->second.empty()) return found->second;
    subscriptions_.erase(found);
    return {};
}

void Publisher::Process() {
    std::deque<Message> messages;
    {
        Lock lock(lock_);
        messages.swap(pending_);
        delivering_ = true;
    }
    try {
        while (!messages.empty()) {
            Deliver(messages.front());
            messages.pop_front();
        }
    } catch (const ShutdownException&) {
    }
    Lock lock(lock_);
    delivering_ = false;
    changed_.NotifyAll();
}

void Publisher::Deliver(const Message& message) {
    auto subscriptions = GetSubscriptions(message.topic);
    // Showing a text may itself publish a "message".
    bool reports = std::string_view(message.name) != "message";
    bool profiles = reports && TG::pubsub_profile_mode;
    if (reports && (TG::pubsub_report_mode || profiles)) {
        ShowText(fmt::format("{}{} x {}", profiles ? "Profiling " : "Publishing ", subscriptions.size(), message.name));
    }

    for (const auto& subscription : subscriptions) {
        auto call = [&] { subscription->call(message.arguments.get()); };
        ReportErrors([&] { profiles ? Profile(std::string("Profiling ") + message.name, call) : call(); });
    }
}

void Publisher::WaitOnPub(double seconds) {
    Lock lock(lock_);
    if (pending_.empty() && !closed_) changed_.WaitFor(lock_, seconds);
}

// When a program ends at once, the thread that delivers may itself wait for the end of the one that waits here.
void Publisher::WaitUntilIdle() {
    Lock lock(lock_);
    while (!closed_ && (delivering_ || !pending_.empty())) {
        CheckIfThreadShuttingDown();
        changed_.WaitFor(lock_, SHUTDOWN_CHECK_PERIOD);
    }
    if (closed_) throw ShutdownException("Application shutting down!");
}

bool Publisher::WorkToDo() const {
    Lock lock(lock_);
    return !pending_.empty();
}

bool Publisher::DoingWork() const {
    Lock lock(lock_);
    return delivering_;
}

void Publisher::Close() {
    std::deque<Message> dropped;  // let go without the lock: arguments may have destructors that publish
    Lock lock(lock_);
    closed_ = true;
    dropped.swap(pending_);
    changed_.NotifyAll();
}

void Publisher::ClearOutDead() {
    Subscriptions dead;
    Lock lock(lock_);
    for (auto& [topic, subscriptions] : subscriptions_) TakeDead(subscriptions, dead);
    std::erase_if(subscriptions_, [](const auto& entry) { return entry.second.empty(); });
}

}  // namespace tarvel

#pragma once

#include <concepts>
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <tuple>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/Mutex.h"

namespace tarvel {

// Carries messages between parts of a program that do not know each other:
//
//     publisher.sub(topic::content_updates_gui, weak_from_this(), &MediaPanel::ProcessContentUpdates);
//     publisher.pub(topic::content_updates_gui, updates);
//
// Messages are delivered one after another, in the order in which they were published, by whoever calls Process: a
// thread of the controller, or the GUI thread. Any thread may subscribe and publish, also from within a
// subscriber; no lock is held while subscribers run.
//
// A subscription ends with its subscriber and never keeps it alive, except for the length of a call: the last reference
// to a subscriber may therefore be let go in the delivering thread.
class Publisher {
public:
    Publisher() = default;
    Publisher(const Publisher&) = delete;
    Publisher& operator=(const Publisher&) = delete;

    // Calls an operation of the subscriber with the arguments of each message, or with none if it takes none.
    // Subscribing twice means being called twice.
    template <class... Arguments, class Subscriber, class Member, class Class>
    void sub(const Topic<Arguments...>& topic, std::weak_ptr<Subscriber> subscriber, Member Class::* operation) {
        Subscribe(&topic, subscriber, [subscriber, operation](const void* arguments) {
            // weak_from_this() is often that of a base class.
            if (auto alive = subscriber.lock())
                Call<Arguments...>(std::bind_front(operation, static_cast<Class*>(alive.get())), arguments);
        });
    }

    // The same for a function, which is called for as long as its owner lives. For an owner that no shared_ptr holds,
    // such as a window, a token does: a member std::shared_ptr that goes with it.
    template <class... Arguments, class Owner, class Function>
        requires std::invocable<const Function&, const Arguments&...> || std::invocable<const Function&>
    void sub(const Topic<Arguments...>& topic, std::weak_ptr<Owner> owner, Function function) {
        Subscribe(&topic, owner, [owner, function = std::move(function)](const void* arguments) {
            if (auto alive = owner.lock()) Call<Arguments...>(function, arguments);
        });
    }

    // Queues a message. Once the publisher is closed it behaves like pubimmediate.
    template <class... Arguments>
    void pub(const Topic<Arguments...>& topic, std::type_identity_t<Arguments>... arguments) {
        Publish({&topic, topic.name, std::make_shared<const std::tuple<Arguments...>>(std::move(arguments)...)});
    }

    // Calls the subscribers at once in this thread; an error of one reaches the caller.
    template <class... Arguments>
    void pubimmediate(const Topic<Arguments...>& topic, std::type_identity_t<Arguments>... arguments) {
        std::tuple<Arguments...> values(std::move(arguments)...);
        for (const auto& subscription : GetSubscriptions(&topic)) subscription->call(&values);
    }

    // Delivers everything that was pending when it was called. For one thread at a time. An error of a subscriber is
    // shown and the delivery goes on; a ShutdownException ends it and drops the rest.
    void Process();

    // Waits until messages are pending, the publisher is closed, or the time is up.
    void WaitOnPub(double seconds = 3);

    // Waits until nothing is pending or being delivered. Throws ShutdownException when the publisher is closed.
    void WaitUntilIdle();

    bool WorkToDo() const;   // messages are pending
    bool DoingWork() const;  // Process is running

    // Nobody will call Process any more: drops what is pending and ends every wait.
    void Close();

    // Forgets subscriptions whose subscriber is gone. This also happens as topics are used.
    void ClearOutDead();

private:
    struct Subscription {
        std::weak_ptr<const void> owner;
        std::function<void(const void* arguments)> call;  // arguments: the std::tuple of the topic's types
    };
    using Subscriptions = std::vector<std::shared_ptr<const Subscription>>;

    struct Message {
        const void* topic;
        const char* name;
        std::shared_ptr<const void> arguments;
    };

    template <class... Arguments, class Function>
    static void Call(const Function& function, const void* arguments) {
        if constexpr (std::invocable<const Function&, const Arguments&...>)
            std::apply(function, *static_cast<const std::tuple<Arguments...>*>(arguments));
        else
            function();
    }

    void Subscribe(const void* topic, std::weak_ptr<const void> owner, std::function<void(const void*)> call);
    void Publish(Message message);
    Subscriptions GetSubscriptions(const void* topic);
    void Deliver(const Message& message);

    mutable Mutex lock_;
    Condition changed_;  // of anything that the waits look at
    std::unordered_map<const void*, Subscriptions> subscriptions_ GUARDED_BY(lock_);
    std::deque<Message> pending_ GUARDED_BY(lock_);
    bool delivering_ GUARDED_BY(lock_) = false;
    bool closed_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel

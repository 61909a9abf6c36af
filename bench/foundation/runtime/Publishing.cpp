// Publishes 100,000 messages to 10 subscribers. The floor is the same number of calls through std::function.

#include <atomic>
#include <cstdio>
#include <malloc.h>
#include <thread>

#include "foundation/base/Clock.h"
#include "foundation/runtime/threads/Publisher.h"

using namespace tarvel;

namespace {

constexpr int messages = 100'000, subscribers = 10;
constexpr Topic<int, std::string> numbered{"numbered"};

struct Subscriber {
    int next = 0;
    int faults = 0;

    void Hear(int number, const std::string& text) {
        if (number != next || text.empty()) ++faults;
        ++next;
    }
};

size_t GetMemoryInUse() {
    return mallinfo2().uordblks;
}

}  // namespace

int main() {
    std::vector<std::function<void(int, const std::string&)>> calls;
    Subscriber floor_subscriber;
    for (int i = 0; i < subscribers; ++i)
        calls.push_back([&](int number, const std::string& text) { floor_subscriber.Hear(number, text); });
    double start = GetNowPrecise();
    for (int number = 0; number < messages; ++number) {
        std::string text = "a message";
        for (const auto& call : calls) call(number, text);
    }
    double floor = GetNowPrecise() - start;

    Publisher publisher;
    std::vector<std::shared_ptr<Subscriber>> living;
    for (int i = 0; i < subscribers; ++i) {
        living.push_back(std::make_shared<Subscriber>());
        publisher.sub(numbered, std::weak_ptr(living.back()), &Subscriber::Hear);
    }
    size_t memory = GetMemoryInUse();
    start = GetNowPrecise();
    std::thread delivery([&] {
        while (living.back()->next < messages) {
            publisher.WaitOnPub();
            publisher.Process();
        }
    });
    for (int number = 0; number < messages; ++number) publisher.pub(numbered, number, "a message");
    delivery.join();
    double time = GetNowPrecise() - start;
    long grown = static_cast<long>(GetMemoryInUse()) - static_cast<long>(memory);

    int lost = 0, faults = 0;
    for (const auto& subscriber : living) {
        lost += messages - subscriber->next;
        faults += subscriber->faults;
    }
    std::printf("%d messages to %d subscribers: %.1f ms (plain calls: %.1f ms)\n", messages, subscribers, time * 1000,
                floor * 1000);
    std::printf("lost: %d, out of order: %d, memory kept: %ld bytes\n", lost, faults, grown);
    return lost || faults;
}

#include "client/controller/Interrupts.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <semaphore.h>

namespace tarvel::client {

namespace {

// A semaphore is one of the few things that a signal handler may touch.
struct Signals {
    sem_t count;
    std::atomic<bool> session_ends{false};
    Signals() { sem_init(&count, 0, 0); }
} signals;

void CatchSignal(int number) {
    int saved = errno;
    if (number != SIGINT) signals.session_ends = true;
    sem_post(&signals.count);
    errno = saved;
}

}  // namespace

Interrupts::Interrupts(std::function<void(bool session_ends)> function) {
    thread_ = StartThread("Interrupts", record_, [this, function = std::move(function)] {
        while (true) {
            while (sem_wait(&signals.count) != 0) {  // another signal arrived
            }
            if (record_.shutting_down) return;
            function(signals.session_ends.exchange(false));
        }
    });
    struct sigaction action{}, previous{};
    action.sa_handler = CatchSignal;
    action.sa_flags = SA_RESTART;
    sigaction(SIGINT, &action, nullptr);
    sigaction(SIGTERM, &action, nullptr);
    sigaction(SIGHUP, nullptr, &previous);
    if (previous.sa_handler != SIG_IGN) sigaction(SIGHUP, &action, nullptr);  // else it should outlive its terminal
}

Interrupts::~Interrupts() {
    ShutdownThread(record_);
    sem_post(&signals.count);
    thread_.join();
}

}  // namespace tarvel::client

#include "client/controller/Interrupts.h"

#include <cerrno>
#include <csignal>
#include <semaphore.h>

namespace tarvel::client {

namespace {

// A semaphore is one of the few things that a signal handler may touch.
struct Signals {
    sem_t count;
    Signals() { sem_init(&count, 0, 0); }
} signals;

void CatchSignal(int) {
    int saved = errno;
    sem_post(&signals.count);
    errno = saved;
}

}  // namespace

Interrupts::Interrupts(std::function<void()> function) {
    thread_ = StartThread("Interrupts", record_, [this, function = std::move(function)] {
        while (true) {
            while (sem_wait(&signals.count) != 0) {  // another signal arrived
            }
            if (record_.shutting_down) return;
            function();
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

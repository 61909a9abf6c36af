#include "tests/support/controller/HeadlessGUI.h"

#include "foundation/base/text/Print.h"

namespace tarvel::client {

void HeadlessGUI::RunMainLoop() {
    while (true) {
        std::function<void()> call;
        {
            Lock lock(lock_);
            while (!ended_ && calls_.empty()) changed_.Wait(lock_);
            if (ended_) return;
            call = std::move(calls_.front());
            calls_.pop_front();
        }
        call();
    }
}

void HeadlessGUI::EndMainLoop() {
    Lock lock(lock_);
    ended_ = true;
    changed_.NotifyAll();
}

void HeadlessGUI::Post(std::function<void()> call) {
    Lock lock(lock_);
    if (ended_) return;
    calls_.push_back(std::move(call));
    changed_.NotifyAll();
}

void HeadlessGUI::CreateMainWindow(Controller&) {
    Print("This client has no window. Press Ctrl+C to end it.");
}

}  // namespace tarvel::client

#pragma once

#include <deque>

#include "client/controller/ClientGUI.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

// A client without windows. Its loop only runs what is posted.
class HeadlessGUI : public ClientGUI {
public:
    void RunMainLoop() override;
    void EndMainLoop() override;
    void Post(std::function<void()> call) override;

    void CreateMainWindow(Controller& controller) override;  // only says that there is none

private:
    Mutex lock_;
    Condition changed_;
    std::deque<std::function<void()>> calls_ GUARDED_BY(lock_);
    bool ended_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel::client

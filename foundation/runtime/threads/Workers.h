#pragma once

#include <functional>
#include <string>

namespace tarvel {

// Runs calls on background threads. What needs one takes this from its constructor. Any thread may ask.
//
// The name is what reports and the window of running threads show. An error of a call is shown and ends that call only;
// a ShutdownException ends it quietly. Both operations throw ShutdownException once the workers are shutting down.
class Workers {
public:
    virtual ~Workers() = default;

    // For short tasks. At shutdown, calls that have not begun are dropped: what must not be lost is written to the
    // database, not left to a call.
    virtual void CallToThread(std::string name, std::function<void()> call) = 0;

    // For loops that live as long as the program, and for starting and ending it. A call that was accepted always runs.
    virtual void CallToThreadLongRunning(std::string name, std::function<void()> call) = 0;
};

}  // namespace tarvel

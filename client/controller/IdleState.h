#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <utility>

#include "client/core/options/LegacyOptions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Mutex.h"
#include "foundation/runtime/system/Machine.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

// Whether the user is away, and whether other programs need the processor: most upkeep waits for that. Owned by the
// controller. Any thread may ask.
class IdleState {
public:
    static constexpr double SECONDS_AFTER_BOOT = 120;  // in which the client is never idle
    static constexpr double SECONDS_TO_VERY_IDLE = 3600;

    // Publisher and options must outlive this object.
    // The last action is given as an uptime.
    IdleState(Publisher& publisher, const LegacyOptionsSnapshot& options, std::function<double()> get_last_user_action);

    // A call that notices the change to idle also wakes the daemons.
    bool CurrentlyIdle();
    bool CurrentlyVeryIdle() const;

    // Call it every few seconds with the mouse position. A moved mouse ends the idle state.
    void CheckMouseIdle(std::pair<int, int> position);

    // Samples the CPU load at most once a minute.
    bool SystemBusy();

private:
    static constexpr double NOT_IDLE = -LONG_AGO;  // since a time that never comes

    Publisher& publisher_;
    const LegacyOptionsSnapshot& options_;
    const double boot_time_ = GetUptime();
    const std::function<double()> get_last_user_action_;

    std::atomic<double> idle_since_{NOT_IDLE};
    std::atomic<double> last_mouse_action_{LONG_AGO};
    std::optional<std::pair<int, int>> last_mouse_position_;  // for the GUI thread only

    Mutex processors_lock_;
    ProcessorUsage processors_ GUARDED_BY(processors_lock_);
    double last_cpu_check_ GUARDED_BY(processors_lock_) = LONG_AGO;
    bool system_busy_ GUARDED_BY(processors_lock_) = false;
};

}  // namespace tarvel::client

#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <utility>

#include "client/core/options/LegacyOptions.h"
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
    static constexpr int64_t SECONDS_AFTER_BOOT = 120;  // in which the client is never idle
    static constexpr int64_t SECONDS_TO_VERY_IDLE = 3600;

    // Publisher and options must outlive this object.
    IdleState(Publisher& publisher, const LegacyOptionsSnapshot& options, int64_t boot_time,
              std::function<int64_t()> get_last_user_action);

    // A call that notices the change to idle also wakes the daemons.
    bool CurrentlyIdle();
    bool CurrentlyVeryIdle() const;

    // Call it every few seconds with the mouse position. A moved mouse ends the idle state.
    void CheckMouseIdle(std::pair<int, int> position);

    // Samples the CPU load at most once a minute.
    bool SystemBusy();

private:
    static constexpr int64_t NOT_IDLE = -1;

    Publisher& publisher_;
    const LegacyOptionsSnapshot& options_;
    const int64_t boot_time_;
    const std::function<int64_t()> get_last_user_action_;

    std::atomic<int64_t> idle_since_{NOT_IDLE};
    std::atomic<int64_t> last_mouse_action_{0};
    std::optional<std::pair<int, int>> last_mouse_position_;  // for the main thread only

    Mutex processors_lock_;
    ProcessorUsage processors_ GUARDED_BY(processors_lock_);
    int64_t last_cpu_check_ GUARDED_BY(processors_lock_) = 0;
    bool system_busy_ GUARDED_BY(processors_lock_) = false;
};

}  // namespace tarvel::client

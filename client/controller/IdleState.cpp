#include "client/controller/IdleState.h"

#include <algorithm>

#include "client/core/Topics.h"
#include "foundation/base/Globals.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

IdleState::IdleState(Publisher& publisher, const LegacyOptionsSnapshot& options,
                     std::function<double()> get_last_user_action)
    : publisher_(publisher), options_(options), get_last_user_action_(std::move(get_last_user_action)) {}

bool IdleState::CurrentlyIdle() {
    if (TG::program_is_shutting_down) return true;
    if (TG::force_idle_mode) {
        idle_since_ = LONG_AGO;
        return true;
    }
    if (GetUptime() <= boot_time_ + SECONDS_AFTER_BOOT) return false;

    auto options = options_.Load();
    auto is_over = [](double last_action, std::optional<int64_t> period) {
        return !period || GetUptime() > last_action + static_cast<double>(*period);
    };
    bool idle = options->idle_normal && is_over(get_last_user_action_(), options->idle_period) &&
                is_over(last_mouse_action_, options->idle_mouse_period);
    if (!idle) {
        idle_since_ = NOT_IDLE;
        return false;
    }
    double not_idle = NOT_IDLE;
    if (idle_since_.compare_exchange_strong(not_idle, GetUptime())) publisher_.pub(topic::wake_daemons);
    return true;
}

bool IdleState::CurrentlyVeryIdle() const {
    if (TG::program_is_shutting_down) return true;
    return GetUptime() > idle_since_ + SECONDS_TO_VERY_IDLE;
}

void IdleState::CheckMouseIdle(std::pair<int, int> position) {
    if (last_mouse_position_ && last_mouse_position_ != position) {
        bool was_idle = CurrentlyIdle();
        last_mouse_action_ = GetUptime();
        if (was_idle && !CurrentlyIdle()) publisher_.pub(topic::set_status_bar_dirty);
    }
    last_mouse_position_ = position;
    // Nothing else asks regularly, and the change to idle is only noticed by asking.
    const bool was_idle = idle_since_ != NOT_IDLE;
    if (CurrentlyIdle() != was_idle) publisher_.pub(topic::set_status_bar_dirty);
}

bool IdleState::SystemBusy() {
    auto maximum = options_.Load()->idle_cpu_max;
    if (TG::force_idle_mode || !maximum) return false;
    Lock lock(processors_lock_);
    if (GetUptime() > last_cpu_check_ + 60) {
        last_cpu_check_ = GetUptime();
        system_busy_ = std::ranges::any_of(processors_.Sample(),
                                           [&](double percent) { return percent > static_cast<double>(*maximum); });
    }
    return system_busy_;
}

}  // namespace tarvel::client

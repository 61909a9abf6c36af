#include "client/core/import_options/CheckerOptions.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

constexpr int64_t SHORTEST_TIME = 30;  // files that came within a moment tell no rate

// Stored and shared objects may hold any numbers. Within this limit, about 32 years, no product of two overflows.
constexpr int64_t LARGEST_NUMBER = 1'000'000'000;

}  // namespace

int64_t CheckerOptions::GetNextCheckTime(const FoundFileTimes& files, int64_t last_check_time,
                                         std::optional<int64_t> last_next_check_time) const {
    if (!files.GetEarliestSourceTime()) return last_check_time == 0 ? 0 : last_check_time + never_slower_than;

    if (never_faster_than == never_slower_than) {
        const int64_t period = std::max<int64_t>(never_slower_than, 1);
        int64_t next = last_next_check_time.value_or(0);
        // It may be past: a watcher forgets its plan with each end of the client, and would never be checked if the
        // period began anew with each start.
        if (next == 0) return last_check_time - 5 + period;

        // The first point of the grid that is not past: missed checks are not caught up.
        const int64_t now = GetNow();
        if (next < now) next += (now - next + period - 1) / period * period;
        return next;
    }

    Velocity current = GetRawCurrentVelocity(files, last_check_time);
    int64_t period = never_slower_than;
    if (current.files > 0) {
        const int64_t latest_file_age = std::max(last_check_time - files.GetLatestSourceTime(), SHORTEST_TIME);
        const int64_t ideal = intended_files_per_check * (current.seconds / current.files);
        period = std::min(std::max({ideal, never_faster_than, latest_file_age}), never_slower_than);
    }
    return last_check_time + period;
}

bool CheckerOptions::IsDead(const FoundFileTimes& files, int64_t last_check_time) const {
    if (!files.GetEarliestSourceTime() && last_check_time == 0) return false;
    // files / time < death files / death time, without dividing by a time that may be 0
    Velocity current = GetRawCurrentVelocity(files, last_check_time);
    return current.files * death_file_velocity.seconds < death_file_velocity.files * current.seconds;
}

CheckerOptions::Velocity CheckerOptions::GetRawCurrentVelocity(const FoundFileTimes& files,
                                                               int64_t last_check_time) const {
    const int64_t death_time = death_file_velocity.seconds;
    const int64_t found = files.GetNumNewFilesSince(last_check_time - death_time);
    auto earliest = files.GetEarliestSourceTime();
    if (!earliest) return {found, death_time};
    return {found, std::min(death_time, std::max(last_check_time - *earliest, SHORTEST_TIME))};
}

std::string CheckerOptions::GetPrettyCurrentVelocity(const FoundFileTimes& files, int64_t last_check_time,
                                                     bool no_prefix) const {
    if (!files.GetEarliestSourceTime()) {
        return last_check_time == 0 ? "no files yet" : "no files, unable to determine velocity";
    }
    Velocity current = GetRawCurrentVelocity(files, last_check_time);
    return fmt::format("{}{} in previous {}", no_prefix ? "" : "at last check, found ",
                       ToHumanCount(current.files, "file"), TimeDeltaToPrettyTimeDelta(current.seconds));
}

std::string CheckerOptions::GetSummary() const {
    std::string timing;
    if (never_faster_than == never_slower_than) {
        timing = fmt::format("Checking every {}.", TimeDeltaToPrettyTimeDelta(never_faster_than));
    } else {
        timing =
            fmt::format("Trying to get {} per check, never faster than {} and never slower than {}.",
                        ToHumanCount(intended_files_per_check, "file"), TimeDeltaToPrettyTimeDelta(never_faster_than),
                        TimeDeltaToPrettyTimeDelta(never_slower_than));
    }
    if (death_file_velocity.files == 0) return timing + "\n\nNever stopping.";
    return fmt::format("{}\n\nStopping if file velocity falls below {} per {}.", timing,
                       ToHumanCount(death_file_velocity.files, "file"),
                       TimeDeltaToPrettyTimeDelta(death_file_velocity.seconds));
}

JsonValue CheckerOptions::GetSerialisableInfo() const {
    return ToJsonList(intended_files_per_check, never_faster_than, never_slower_than,
                      std::pair(death_file_velocity.files, death_file_velocity.seconds));
}

void CheckerOptions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::pair<int64_t, int64_t> velocity;
    ReadJsonList(info, intended_files_per_check, never_faster_than, never_slower_than, velocity);
    death_file_velocity = {velocity.first, velocity.second};
    for (int64_t* number : {&intended_files_per_check, &never_faster_than, &never_slower_than,
                            &death_file_velocity.files, &death_file_velocity.seconds}) {
        *number = std::clamp<int64_t>(*number, 0, LARGEST_NUMBER);
    }
}

std::optional<CheckerOptions> GetDefaultCheckerOptions(std::string_view name) {
    constexpr int64_t HOUR = 3600, DAY = 24 * HOUR;
    if (name == "thread") return CheckerOptions(4, 300, DAY, {1, 3 * DAY});
    if (name == "slow thread") return CheckerOptions(1, 4 * HOUR, 7 * DAY, {1, 30 * DAY});
    if (name == "artist subscription") return CheckerOptions(4, DAY, 90 * DAY, {1, 180 * DAY});
    if (name == "fast tag subscription") return CheckerOptions(10, 12 * HOUR, 30 * DAY, {1, 90 * DAY});
    if (name == "slow tag subscription") return CheckerOptions(1, 7 * DAY, 180 * DAY, {1, 360 * DAY});
    return std::nullopt;
}

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// When the files that a watcher or a subscription query has found were posted. Its seed cache answers.
class FoundFileTimes {
public:
    virtual ~FoundFileTimes() = default;
    virtual std::optional<int64_t> GetEarliestSourceTime() const = 0;  // none: no files yet
    virtual int64_t GetLatestSourceTime() const = 0;
    virtual int64_t GetNumNewFilesSince(int64_t since) const = 0;  // at that time or later
};

// How often a watcher or a subscription query checks its site, and when it gives up: it adapts to how quickly files
// appeared before its last check. A plain value: whoever edits it replaces it whole.
struct CheckerOptions : public Serialisable<CheckerOptions, SERIALISABLE_TYPE_CHECKER_OPTIONS, 1> {
    struct Velocity {
        int64_t files;
        int64_t seconds;
        bool operator==(const Velocity&) const = default;
    };

    CheckerOptions() = default;
    CheckerOptions(int64_t intended_files_per_check, int64_t never_faster_than, int64_t never_slower_than,
                   Velocity death_file_velocity)
        : intended_files_per_check(intended_files_per_check),
          never_faster_than(never_faster_than),
          never_slower_than(never_slower_than),
          death_file_velocity(death_file_velocity) {}

    int64_t intended_files_per_check = 8;
    int64_t never_faster_than = 300;  // seconds; equal to never_slower_than for a fixed period
    int64_t never_slower_than = 86400;
    Velocity death_file_velocity = {1, 86400};  // gives up below it; 0 files: never

    // A last check time of 0 means that there was no check yet.
    int64_t GetNextCheckTime(const FoundFileTimes& files, int64_t last_check_time,
                             std::optional<int64_t> last_next_check_time) const;
    bool IsDead(const FoundFileTimes& files, int64_t last_check_time) const;
    Velocity GetRawCurrentVelocity(const FoundFileTimes& files, int64_t last_check_time) const;

    std::string GetPrettyCurrentVelocity(const FoundFileTimes& files, int64_t last_check_time,
                                         bool no_prefix = false) const;
    std::string GetSummary() const;

    friend bool operator==(const CheckerOptions& a, const CheckerOptions& b) {
        return a.intended_files_per_check == b.intended_files_per_check && a.never_faster_than == b.never_faster_than &&
               a.never_slower_than == b.never_slower_than && a.death_file_velocity == b.death_file_velocity;
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
};

// The presets "thread", "slow thread", "artist subscription", "fast tag subscription" and "slow tag subscription".
// Returns std::nullopt for any other name.
std::optional<CheckerOptions> GetDefaultCheckerOptions(std::string_view name);

}  // namespace tarvel::client

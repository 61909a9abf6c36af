#pragma once

#include <array>
#include <atomic>

namespace tarvel::client {

// Keeps one kind of background work from running while this object lives, for example while a dialog edits what that
// work would change. The daemons test it beside their pause option. Unlike the option it is never saved, so a crash
// cannot leave them paused.
//
//     DaemonHold hold(DaemonHold::SUBSCRIPTIONS);
//
// Holds of one kind may overlap. A hold neither waits for running work to stop nor wakes the daemon when it ends.
// Thread-safe.
class DaemonHold {
public:
    enum Work { REPOSITORY_SYNC, SUBSCRIPTIONS, IMPORT_FOLDERS, EXPORT_FOLDERS };

    explicit DaemonHold(Work work) : work_(work) { ++counts_[work_]; }
    ~DaemonHold() { --counts_[work_]; }
    DaemonHold(const DaemonHold&) = delete;
    DaemonHold& operator=(const DaemonHold&) = delete;

    static bool IsHeld(Work work) { return counts_[work] > 0; }

private:
    static inline std::array<std::atomic<int>, EXPORT_FOLDERS + 1> counts_{};

    const Work work_;
};

}  // namespace tarvel::client

#pragma once

#include <atomic>
#include <memory>

#include "foundation/base/Clock.h"
#include "foundation/base/Mutex.h"

namespace tarvel {
class JobSchedulers;
class SchedulableJob;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

// Base of managers that keep in memory what the database holds in many rows. They follow its changes some seconds late,
// so that a burst of changes makes them read once. What the user edits they read at once.
//
// They read and build without holding a lock that readers take, and then swap the result in. So no reader ever waits
// for a refresh, which matters most on the database's thread.
class DelayedRefresh : public std::enable_shared_from_this<DelayedRefresh> {
public:
    static constexpr double DELAY = 8;  // seconds

    virtual ~DelayedRefresh() = default;
    DelayedRefresh(const DelayedRefresh&) = delete;
    DelayedRefresh& operator=(const DelayedRefresh&) = delete;

    // Reads everything now. From the first call on the manager follows the database, which must outlive the publisher's
    // last message and the schedulers' last job. Not for the database's thread.
    void Refresh(TarvelDB& db);

    // Runs a scheduled refresh now, or waits for one that is running.
    void RefreshIfDirty();

protected:
    DelayedRefresh(JobSchedulers& schedulers, const char* name) : schedulers_(schedulers), name_(name) {}

    // Schedules a refresh because the source data changed. Does nothing before the first refresh.
    void SetDirty(double delay = DELAY);

    virtual void Subscribe() = 0;  // calls SetDirty
    virtual void DoRefresh(TarvelDB& db) = 0;

    // Destroying large maps is slow. This makes the refreshing thread do it, instead of a reader that drops the last
    // reference.
    template <class Maps>
    static void DestroyUnused(std::shared_ptr<const Maps> maps) {
        while (maps.use_count() > 1) Sleep(0.001);
    }

private:
    JobSchedulers& schedulers_;
    const char* const name_;
    std::atomic<TarvelDB*> db_{nullptr};
    std::atomic<bool> dirty_{false};

    Mutex refresh_lock_;  // held during a refresh, which reads the database: its thread must never take this lock
    Mutex job_lock_;
    std::shared_ptr<SchedulableJob> job_ GUARDED_BY(job_lock_);
};

}  // namespace tarvel::client

#include "client/core/tag_rules/DelayedRefresh.h"

#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/JobSchedulers.h"

namespace tarvel::client {

void DelayedRefresh::Refresh(TarvelDB& db) {
    dirty_ = true;
    if (db_.exchange(&db) == nullptr) Subscribe();
    RefreshIfDirty();
}

void DelayedRefresh::RefreshIfDirty() {
    Lock lock(refresh_lock_);
    if (!dirty_.exchange(false)) return;  // a change from here on is one for the next refresh
    try {
        DoRefresh(*db_);
    } catch (...) {
        dirty_ = true;
        throw;
    }
}

void DelayedRefresh::SetDirty(double delay) {
    if (!db_) return;
    dirty_ = true;
    Lock lock(job_lock_);
    if (job_) job_->Cancel();
    job_ = schedulers_.CallLater(delay, name_, [weak = weak_from_this()] {
        if (auto manager = weak.lock()) manager->RefreshIfDirty();
    });
}

}  // namespace tarvel::client

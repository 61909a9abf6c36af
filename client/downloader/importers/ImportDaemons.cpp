#include "client/downloader/importers/ImportDaemons.h"

#include <list>
#include <random>

#include <fmt/format.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/importers/Subscription.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

// Returns null when the object was deleted meanwhile.
template <class Object>
std::shared_ptr<Object> ReadNamed(const std::string& name) {
    try {
        auto objects = GetImportContext().db.Read(action::serialisable_named, Object::SERIALISABLE_TYPE, name, {});
        return objects.empty() ? nullptr : ExpectSerialisable<Object>(objects[0]);
    } catch (const DBException& error) {
        if (WasCausedBy<DataMissing>(error)) return nullptr;
        throw;
    }
}

// The running subscriptions of one daemon run. For the daemon's thread.
class SubscriptionThreads {
public:
    ~SubscriptionThreads() {
        while (!WaitForAll()) {
        }
    }

    // After TakeSlot.
    void Start(const std::string& name) {
        Job& job = jobs_.emplace_back();
        ScopeExit forget([this] {
            jobs_.pop_back();
            slots_.ReleaseThreadSlot(SLOT_TYPE);
        });
        job.thread = StartThread("subscription thread", job.record, [this, &job, name] {
            ScopeExit done([&] {
                slots_.ReleaseThreadSlot(SLOT_TYPE);
                job.done = true;
                one_is_done_.Set();
            });
            ThreadSlotScope scope(slots_, SLOT_TYPE);
            if (TG::subscription_report_mode) ShowText(fmt::format("Subscription \"{}\" about to start.", name));
            if (auto subscription = ReadNamed<Subscription>(name)) subscription->Sync();
        });
        forget.Dismiss();
    }

    // Returns whether fewer than `maximum` are running, without those that wait for their site. Else waits a moment.
    bool TakeSlot(int64_t maximum) {
        slots_.SetMaximum(SLOT_TYPE, static_cast<int>(maximum));
        if (slots_.AcquireThreadSlot(SLOT_TYPE)) return true;
        WaitForAll();
        return false;
    }

    // Returns whether all are done, or else waits a moment. Passes a shutdown of this thread on to them.
    bool WaitForAll() {
        one_is_done_.Clear();
        jobs_.remove_if([](Job& job) {
            if (!job.done) return false;
            job.thread.join();
            return true;
        });
        if (jobs_.empty()) return true;
        if (IsThreadShuttingDown()) {
            for (Job& job : jobs_) ShutdownThread(job.record);
        }
        one_is_done_.Wait(0.25);
        return false;
    }

private:
    struct Job {
        ThreadRecord record{.ends_with_view = true};
        std::atomic<bool> done{false};
        std::thread thread;
    };

    static constexpr const char* SLOT_TYPE = "subscriptions";
    ThreadSlots& slots_ = GetImportContext().schedulers.slots();
    std::list<Job> jobs_;
    Event one_is_done_;
};

bool SubscriptionsAreCancelled() {
    const bool paused = GetImportLegacyOptions()->pause_subs_sync || DaemonHold::IsHeld(DaemonHold::SUBSCRIPTIONS);
    const bool ending = IsThreadShuttingDown();
    if ((paused || ending) && TG::subscription_report_mode) {
        ShowText(
            fmt::format("Subscriptions cancelling. Global sub pause is {} and sub daemon thread shutdown status is {}.",
                        paused ? "True" : "False", ending ? "True" : "False"));
    }
    return paused || ending;
}

}  // namespace

void DAEMONCheckImportFolders() {
    auto must_stop = [] {
        return GetImportLegacyOptions()->pause_import_folders_sync || DaemonHold::IsHeld(DaemonHold::IMPORT_FOLDERS) ||
               IsThreadShuttingDown();
    };
    if (must_stop()) return;
    TG::import_folders_running = true;
    ScopeExit lower([] { TG::import_folders_running = false; });
    for (const std::string& name :
         GetImportContext().db.Read(action::serialisable_names, SERIALISABLE_TYPE_IMPORT_FOLDER)) {
        if (must_stop()) return;
        // One damaged folder must not keep the others from working.
        ReportErrors([&] {
            if (auto folder = ReadNamed<ImportFolder>(name)) folder->DoWork();
        });
    }
}

void DAEMONSynchroniseSubscriptions() {
    if (TG::subscription_report_mode) ShowText("Subscription daemon started a run.");
    TG::subscriptions_running = true;
    ScopeExit lower([] { TG::subscriptions_running = false; });

    const auto sorted = GetImportContext().db.Read(action::serialisable_names, SERIALISABLE_TYPE_SUBSCRIPTION);
    std::vector<std::string> names(sorted.begin(), sorted.end());
    if (GetImportOptions().GetBoolean("process_subs_in_random_order")) {
        std::ranges::shuffle(names, std::mt19937(std::random_device()()));
    }

    SubscriptionThreads threads;  // ends before the flag is lowered
    for (const std::string& name : names) {
        const int64_t maximum = std::max<int64_t>(GetImportOptions().GetInteger("max_simultaneous_subscriptions"), 1);
        SleepUnlessShuttingDown(0.1);
        do {
            if (SubscriptionsAreCancelled()) return;
        } while (!threads.TakeSlot(maximum));
        threads.Start(name);
    }
}

}  // namespace tarvel::client

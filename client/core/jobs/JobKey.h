#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

class JobKey;
class NetworkJob;
using JobKeyPtr = std::shared_ptr<JobKey>;

// A value that a worker and whoever watches it agree on by name. Always pass the constant itself, never a copy.
template <class T>
struct JobVariable {
    const char* name;
};

// What a popup message shows of a job.
struct PopupGauge {
    std::optional<int64_t> value;
    std::optional<int64_t> range;  // none: somewhere under way
    bool operator==(const PopupGauge&) const = default;
};
struct ClipboardButton {
    std::string label;
    std::string text;
};
struct FilesButton {
    std::vector<Hash> hashes;
    std::string name;
};
inline constexpr JobVariable<std::string> popup_title{"popup_title"};
inline constexpr JobVariable<std::string> popup_text_1{"popup_text_1"};
inline constexpr JobVariable<PopupGauge> popup_gauge_1{"popup_gauge_1"};
inline constexpr JobVariable<std::string> popup_text_2{"popup_text_2"};
inline constexpr JobVariable<PopupGauge> popup_gauge_2{"popup_gauge_2"};
inline constexpr JobVariable<std::string> popup_yes_no_question{"popup_yes_no_question"};
inline constexpr JobVariable<bool> popup_yes_no_answer{"popup_yes_no_answer"};
inline constexpr JobVariable<std::shared_ptr<NetworkJob>> popup_network_job{"popup_network_job"};
inline constexpr JobVariable<ClipboardButton> popup_clipboard{"popup_clipboard"};
inline constexpr JobVariable<FilesButton> popup_files{"popup_files"};
inline constexpr JobVariable<bool> popup_files_mergable{"popup_files_mergable"};
inline constexpr JobVariable<std::string> popup_traceback{"popup_traceback"};  // of any error; empty if it has none

namespace topic {
// Publishing a job here shows it to the user.
inline constexpr Topic<JobKeyPtr> message{"message"};
inline constexpr Topic<JobKeyPtr> modal_message{"modal_message"};
}  // namespace topic

struct JobKeyOptions {
    bool pausable = false;
    bool cancellable = false;
    MaintenanceMode maintenance_mode = MAINTENANCE_FORCED;
    bool only_start_if_unbusy = false;
    std::optional<int64_t> stop_time = {};  // whole seconds since the epoch
    bool cancel_on_shutdown = true;
};

// The handle of one piece of background work. The worker asks it whether to pause or stop, and says what it does; the
// user, a dialog or a time sets it. Shared by any number of threads.
//
// Asking for its state may change it: a job cancels itself when its stop time has passed, when work of its maintenance
// mode should stop, or when the thread that asks is shutting down.
class JobKey {
public:
    explicit JobKey(JobKeyOptions options = {});

    void Begin();
    bool CanBegin();
    // These take effect now, or after the given number of seconds.
    void Cancel(std::optional<double> seconds = {});
    void Finish(std::optional<double> seconds = {});
    void Delete(std::optional<double> seconds = {});
    void PausePlay();
    void SetCancellable(bool cancellable);
    void SetPausable(bool pausable);

    bool IsBegun();
    bool IsCancelled();
    bool IsDeleted();
    bool IsDone();
    bool IsCancellable();
    bool IsPausable();
    bool IsPaused();
    bool IsWorking();

    // A long-running worker calls this between steps. It yields the CPU now and then and blocks while the job is
    // paused. Returns whether the job was cancelled.
    [[nodiscard]] bool WaitIfNeeded();

    // Returns whether the job is done; at once when it is.
    bool WaitUntilDone(double seconds);

    template <class T>
    void SetVariable(const JobVariable<T>& variable, std::type_identity_t<T> value) {
        SetVariable(&variable, std::make_shared<const T>(std::move(value)));
    }
    template <class T>
    std::optional<T> GetIfHasVariable(const JobVariable<T>& variable) const {
        // The variable's address stands for its type.
        auto value = std::static_pointer_cast<const T>(GetVariable(&variable));
        return value ? std::optional<T>(*value) : std::nullopt;
    }
    // Reads, changes and writes a variable in one step, under the lock. `change` returns whether it changed the value,
    // and so does this; false if the variable is not set.
    template <class T, class Change>
    bool UpdateVariable(const JobVariable<T>& variable, const Change& change) {
        Lock lock(lock_);
        auto found = variables_.find(&variable);
        if (found == variables_.end()) return false;
        auto value = std::make_shared<T>(*std::static_pointer_cast<const T>(found->second));
        if (!change(*value)) return false;
        found->second = std::move(value);
        return true;
    }
    template <class T>
    bool HasVariable(const JobVariable<T>& variable) const {
        return GetVariable(&variable) != nullptr;
    }
    template <class T>
    void DeleteVariable(const JobVariable<T>& variable) {
        SetVariable(&variable, nullptr);
    }

    void AddURL(std::string url);
    std::vector<std::string> GetURLs() const;

    const Bytes& GetKey() const { return key_; }
    double GetCreationTime() const { return creation_time_; }
    int64_t TimeRunning() const;
    std::string ToString() const;  // title, texts and trace

    friend bool operator==(const JobKey& a, const JobKey& b) { return a.key_ == b.key_; }

private:
    void SetVariable(const void* variable, std::shared_ptr<const void> value);
    std::shared_ptr<const void> GetVariable(const void* variable) const;

    void TestEnds() REQUIRES(lock_);
    void DoCancel() REQUIRES(lock_);
    void DoFinish() REQUIRES(lock_);
    void DoPause(double seconds);

    const Bytes key_;
    const double creation_time_;
    const MaintenanceMode maintenance_mode_;
    const bool only_start_if_unbusy_;
    const std::optional<int64_t> stop_time_;
    const bool cancel_on_shutdown_;

    mutable Mutex lock_;
    Condition changed_;  // of done or paused
    bool pausable_ GUARDED_BY(lock_);
    bool cancellable_ GUARDED_BY(lock_);
    bool begun_ GUARDED_BY(lock_) = false;
    bool done_ GUARDED_BY(lock_) = false;
    bool cancelled_ GUARDED_BY(lock_) = false;
    bool paused_ GUARDED_BY(lock_) = false;
    bool deleted_ GUARDED_BY(lock_) = false;
    std::optional<double> cancel_time_ GUARDED_BY(lock_);
    std::optional<double> finish_time_ GUARDED_BY(lock_);
    std::optional<double> deletion_time_ GUARDED_BY(lock_);
    double next_pause_ GUARDED_BY(lock_);
    double next_bigger_pause_ GUARDED_BY(lock_);
    double next_longer_pause_ GUARDED_BY(lock_);
    std::vector<std::string> urls_ GUARDED_BY(lock_);
    std::map<const void*, std::shared_ptr<const void>> variables_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

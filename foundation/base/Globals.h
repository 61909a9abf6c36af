#pragma once

#include <atomic>
#include <optional>

#include "foundation/base/Mutex.h"

namespace tarvel {

class TarvelController;
namespace client {
class Controller;
}
namespace server {
class Controller;
}

// A state that several holders may raise at once; it is over when the last one lets go.
class HeldFlag {
public:
    class Holder {
    public:
        explicit Holder(HeldFlag& flag) : flag_(flag) { ++flag_.holders_; }
        ~Holder() { --flag_.holders_; }
        Holder(const Holder&) = delete;
        Holder& operator=(const Holder&) = delete;

    private:
        HeldFlag& flag_;
    };

    explicit operator bool() const { return holders_ > 0; }

private:
    std::atomic<int> holders_{0};
};

// Process-wide flags and handles. Any thread may read them; loops test them again on each pass.
namespace TG {

// The running controller. Only the outermost code reaches for it; classes get what they work with from their
// constructor.
inline std::atomic<TarvelController*> controller{nullptr};
inline std::atomic<client::Controller*> client_controller{nullptr};
inline std::atomic<server::Controller*> server_controller{nullptr};

inline std::atomic<bool> view_shutdown{false};   // daemons and pool workers stop
inline std::atomic<bool> model_shutdown{false};  // schedulers and the database stop; publishing becomes immediate

// Command-line switches, set before any thread starts.
inline std::atomic<bool> no_daemons{false};
inline std::atomic<bool> no_wal{false};
inline std::atomic<bool> no_db_temp_files{false};
inline std::atomic<bool> db_memory_journaling{false};
inline std::atomic<int> db_synchronous_override{-1};  // below 0: not given

// States of the client and the server.
inline std::atomic<bool> import_folders_running{false};
inline std::atomic<bool> export_folders_running{false};
inline std::atomic<bool> subscriptions_running{false};
inline std::atomic<bool> currently_uploading_pending{false};
inline std::atomic<bool> shutting_down_due_to_already_running{false};
inline std::atomic<bool> do_idle_shutdown_work{false};
inline std::atomic<bool> program_is_shutting_down{false};  // the user asked for it; the orderly end may take time
inline std::atomic<bool> shutdown_complete{false};
inline std::atomic<bool> restart{false};
inline std::atomic<bool> emergency_exit{false};
inline std::atomic<bool> reactor_is_broke{false};
inline HeldFlag server_busy;  // making updates, analysing or backing up: requests are refused meanwhile

// Held while dirty services and accounts are saved and while the list of services is replaced. First in the lock order.
inline Mutex dirty_object_lock;

// Switched from the debug menu.
inline std::atomic<bool> force_idle_mode{false};
inline std::atomic<bool> no_page_limit_mode{false};
inline std::atomic<bool> thumbnail_debug_mode{false};

// When on, the named area reports what it does, or runs its work under the profiler.
inline std::atomic<bool> callto_report_mode{false};
inline std::atomic<bool> daemon_report_mode{false};
inline std::atomic<bool> db_report_mode{false};
inline std::atomic<bool> db_profile_mode{false};
inline std::atomic<bool> file_report_mode{false};
inline std::atomic<bool> file_import_report_mode{false};
inline std::atomic<bool> gui_report_mode{false};
inline std::atomic<bool> hover_window_report_mode{false};
inline std::atomic<bool> media_load_report_mode{false};
inline std::atomic<bool> menu_profile_mode{false};
inline std::atomic<bool> network_report_mode{false};
inline std::atomic<bool> phash_generation_report_mode{false};
inline std::atomic<bool> pubsub_report_mode{false};
inline std::atomic<bool> pubsub_profile_mode{false};
inline std::atomic<bool> shortcut_report_mode{false};
inline std::atomic<bool> subprocess_report_mode{false};
inline std::atomic<bool> subscription_report_mode{false};
inline std::atomic<bool> ui_timer_profile_mode{false};

}  // namespace TG
}  // namespace tarvel

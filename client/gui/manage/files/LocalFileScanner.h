#pragma once

#include <deque>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel {
class Workers;
}

namespace tarvel::client {

class ClientOptions;

struct ScannedFile {
    std::string path;  // in the file system's own bytes
    Mime mime = APPLICATION_UNKNOWN;
    int64_t size = 0;
    int64_t modified = 0;
};

struct ScanCounts {
    int64_t done = 0;
    int64_t waiting = 0;
    int64_t good = 0;
    int64_t empty = 0;
    int64_t unsupported = 0;
    int64_t inaccessible = 0;
    int64_t hidden = 0;                  // files and folders, which are not looked into
    bool last_paths_were_empty = false;  // the user added folders without files

    int64_t GetTotal() const { return done + waiting; }
    std::string GetText() const;  // "3/5 files parsed successfully, but 2 were empty."
};

// Expands folders into files and finds out which of those can be imported. It has a worker only while there is work to
// do and it is not paused. It must be owned by a shared_ptr. Thread-safe; no operation waits for the disk.
class LocalFileScanner : public std::enable_shared_from_this<LocalFileScanner> {
public:
    struct Update {
        std::vector<ScannedFile> new_files;  // the importable ones since the last update
        ScanCounts counts;
        std::vector<std::string> left_out;  // names: one for each unsupported type, and the other problems
        bool work_to_do;
        bool paused;
        bool working;  // false: every file that was accepted so far has been handed out
    };

    LocalFileScanner(Workers& workers, const ClientOptions& options) : workers_(workers), options_(options) {}

    [[nodiscard]] bool AddPaths(std::vector<std::filesystem::path> paths);  // false while a cancel is being processed
    void PausePlay();
    void Cancel();  // drops the waiting paths and ends a pause

    Update TakeUpdate();

private:
    using Paths = std::vector<std::filesystem::path>;
    enum class Order { WORK, PAUSE, CANCEL };

    bool HasWork() const REQUIRES(lock_) { return !batches_.empty() || !paths_.empty(); }
    void StartIfNeeded() REQUIRES(lock_);
    void FinishCancel() REQUIRES(lock_);
    void THREADParseImportablePaths();
    bool DoStep();
    void Expand(Paths batch);
    void Check(const std::filesystem::path& path);

    Workers& workers_;
    const ClientOptions& options_;

    Mutex lock_;
    std::deque<Paths> batches_ GUARDED_BY(lock_);
    std::deque<std::filesystem::path> paths_ GUARDED_BY(lock_);
    std::vector<ScannedFile> accepted_ GUARDED_BY(lock_);
    ScanCounts counts_ GUARDED_BY(lock_);
    std::vector<std::string> left_out_ GUARDED_BY(lock_);
    Order order_ GUARDED_BY(lock_) = Order::WORK;
    bool working_ GUARDED_BY(lock_) = false;  // there is a worker, which obeys after its current step
};

}  // namespace tarvel::client

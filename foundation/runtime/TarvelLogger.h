#pragma once

#include <filesystem>
#include <memory>
#include <string>

namespace tarvel {

// The log of a run: one file for each month in the database folder, such as "client - 2019-9.log", readable by its
// owner only. While this object lives, all that is printed anywhere in the process goes there with a time stamp, and on
// to the console that the program started with: through Print and its like, and what libraries write to the standard
// output and error. The journal of systemd gets it without the stamp.
//
// The boot code wraps the whole run in it, on the main thread, before any other thread starts. What is printed later is
// dropped.
class TarvelLogger {
public:
    // A log that cannot be opened, as one that root has made, is named on the console and tried again at each flush.
    TarvelLogger(const std::filesystem::path& database_folder, std::string program);
    ~TarvelLogger();
    TarvelLogger(const TarvelLogger&) = delete;
    TarvelLogger& operator=(const TarvelLogger&) = delete;

    // Returns whether this month's log has so much already that lines which strangers cause should be left out. Any
    // thread may call it.
    static bool IsLong();

private:
    class Log;
    class StandardStreams;

    std::shared_ptr<Log> log_;
    std::unique_ptr<StandardStreams> streams_;
};

}  // namespace tarvel

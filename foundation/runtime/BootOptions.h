#pragma once

#include <exception>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace tarvel {

// The command line of both programs, and the first steps of their boot. On the main thread, before any other starts.

// Takes over the user's locale, except for what data and protocols depend on: a point in numbers, and "I" as the
// capital of "i".
void UseUserLocale();

struct BootOptions {
    std::string action;  // what the program should do, for programs that can do more than one thing
    std::optional<std::string> db_dir;
    std::optional<std::string> temp_dir;
    std::optional<std::string> db_synchronous_override;
    bool no_daemons = false;
    bool no_wal = false;
    bool db_memory_journaling = false;
    bool no_db_temp_files = false;
};

// Reads the switches. What cannot be understood ends the process with a usage message. The first action is the default.
BootOptions ReadCommandLine(int argc, char** argv, const std::string& description,
                            const std::vector<std::string>& actions = {}, const std::string& action_help = {});

// The database folder that was asked for, or else the one in the installation folder. If that cannot be written, the
// one in the home folder, unless the user has a database in the installation folder already. Throws when a new database
// would begin there only because the drive of an earlier one is away.
std::filesystem::path ChooseDatabaseFolder(const BootOptions& options);

// Makes the database folder, and sets the process-wide flags and the temporary folder. Throws what is wrong.
void ApplyBootOptions(const BootOptions& options, const std::filesystem::path& db_dir);

// Prints why the program cannot start, and writes it to "crash.log" in the database folder, if there is one. Returns
// whether that file was written.
bool ReportBootError(const std::filesystem::path& db_dir, std::exception_ptr error = std::current_exception());

}  // namespace tarvel

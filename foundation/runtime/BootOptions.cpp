#include "foundation/runtime/BootOptions.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <clocale>
#include <getopt.h>
#include <iostream>
#include <sys/stat.h>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/database/DatabaseDrives.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel {

namespace {

struct Switch {
    const char* name;
    const char* value;  // how the help calls it; null: a flag
    const char* help;
};

constexpr Switch SWITCHES[] = {
    {"db_dir", "DB_DIR", "set an external db location"},
    {"temp_dir", "TEMP_DIR", "override the program's temporary directory"},
    {"no_daemons", nullptr, "run without background daemons"},
    {"no_wal", nullptr, "run without WAL db journaling"},
    {"db_memory_journaling", nullptr, "run db journaling entirely in memory (DANGEROUS)"},
    {"db_synchronous_override", "LEVEL", "override SQLite Synchronous PRAGMA (range 0-3, default=2)"},
    {"no_db_temp_files", nullptr, "run db temp operations entirely in memory"},
    {"help", nullptr, "show this help message and exit"},
};

std::string DescribeUsage(const std::string& program, const std::string& description,
                          const std::vector<std::string>& actions, const std::string& action_help) {
    std::string choices;
    for (const auto& action : actions) choices += (choices.empty() ? "" : "|") + action;
    std::string usage = fmt::format("usage: {} [switches]{}\n\n{}\n\n", program,
                                    choices.empty() ? "" : fmt::format(" [{}]", choices), description);
    auto add = [&](std::string left, const std::string& help) {
        left.resize(std::max<size_t>(left.size() + 1, 42), ' ');
        usage += fmt::format("  {}{}\n", left, help);
    };
    if (!choices.empty()) add(choices, action_help);
    for (const auto& [name, value, help] : SWITCHES) {
        std::string short_form = name == std::string("db_dir") ? "-d, " : name == std::string("help") ? "-h, " : "";
        add(fmt::format("{}--{}{}", short_form, name, value ? std::string(" ") + value : ""), help);
    }
    return usage + "\nPaths count from the folder where the command is typed. A leading ~/ is the home folder.\n";
}

bool HoldsDatabase(const std::filesystem::path& folder) {
    std::error_code error;  // a drive that is away may take seconds for each
    return std::filesystem::exists(folder / "client.db", error) ||
           (!error && std::filesystem::exists(folder / "server.db", error));
}

// For a folder that cannot be written now, as its disk is full, read-only or not there: a new library elsewhere would
// look as if all files were lost.
bool HoldsDatabaseOfThisUser(const std::filesystem::path& folder) {
    std::error_code ignored;
    if (std::filesystem::is_symlink(folder, ignored) && !std::filesystem::exists(folder, ignored)) {
        return true;  // the link leads to a disk that is not there
    }
    return std::ranges::any_of(std::array{"client.db", "server.db"}, [&](const char* name) {
        struct stat status;
        // On drives of other systems all files may belong to root, and everybody may write them.
        return stat((folder / name).c_str(), &status) == 0 &&
               (status.st_uid == geteuid() || (status.st_mode & S_IWOTH) != 0);
    });
}

std::filesystem::path FindDatabaseFolder(const BootOptions& options) {
    const Installation& installation = GetInstallation();
    if (options.db_dir) {
        const std::filesystem::path path = ConvertPortablePathToAbsPath(*options.db_dir, ".");
        // Relative paths used to count from the installation folder, so there may be a database there.
        const std::filesystem::path former = ConvertPortablePathToAbsPath(*options.db_dir, installation.base_dir);
        return HoldsDatabase(former) && !HoldsDatabase(path) ? former : path;
    }
    const std::filesystem::path& folder = installation.default_db_dir;
    const bool use_default =
        !installation.running_from_osx_app && (DirectoryIsWritable(folder) || HoldsDatabaseOfThisUser(folder));
    return use_default ? folder : installation.userpath_db_dir;
}

void SetSynchronousLevel(const std::string& text) {
    int level = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), level);
    if (error != std::errc() || end != text.data() + text.size()) {
        throw TarvelException("db_synchronous_override must be an integer in the range 0-3");
    }
    if (level < 0 || level > 3) throw TarvelException("db_synchronous_override must be in the range 0-3");
    TG::db_synchronous_override = level;
}

}  // namespace

void UseUserLocale() {
    std::setlocale(LC_ALL, "");
    std::setlocale(LC_NUMERIC, "C");
    if (std::toupper('i') != 'I') std::setlocale(LC_CTYPE, "C.UTF-8");  // on a Turkish desktop
}

BootOptions ReadCommandLine(int argc, char** argv, const std::string& description,
                            const std::vector<std::string>& actions, const std::string& action_help) {
    auto quit = [&](int code) {
        (code ? std::cerr : std::cout) << DescribeUsage(argv[0], description, actions, action_help);
        std::exit(code);
    };

    std::vector<option> long_options;
    for (const auto& [name, value, help] : SWITCHES) {
        long_options.push_back({name, value ? required_argument : no_argument, nullptr, 0});
    }
    long_options.push_back({});

    BootOptions options;
    int found = 0;
    optind = 1;
    for (int letter; (letter = getopt_long(argc, argv, "d:h", long_options.data(), &found)) != -1;) {
        std::string value = optarg ? optarg : "";
        std::string name = letter == 'd' ? "db_dir" : letter == 'h' ? "help" : letter == 0 ? SWITCHES[found].name : "";
        // "-d=FOLDER" reaches us as "=FOLDER".
        if (letter == 'd' && value.starts_with('=')) value.erase(0, 1);
        if (name == "db_dir")
            options.db_dir = ReplaceHome(value);  // shells leave the "~" in "-d=~/folder" as it is
        else if (name == "temp_dir")
            options.temp_dir = ReplaceHome(value);
        else if (name == "no_daemons")
            options.no_daemons = true;
        else if (name == "no_wal")
            options.no_wal = true;
        else if (name == "db_memory_journaling")
            options.db_memory_journaling = true;
        else if (name == "db_synchronous_override")
            options.db_synchronous_override = value;
        else if (name == "no_db_temp_files")
            options.no_db_temp_files = true;
        else
            quit(name == "help" ? 0 : 2);
    }

    if (!actions.empty()) options.action = optind < argc ? argv[optind++] : actions.front();
    if (optind < argc || (!actions.empty() && std::ranges::find(actions, options.action) == actions.end())) quit(2);
    return options;
}

std::filesystem::path ChooseDatabaseFolder(const BootOptions& options) {
    const std::filesystem::path folder = FindDatabaseFolder(options);
    if (!HoldsDatabase(folder)) CheckDatabaseDrive(folder);
    return folder;
}

void ApplyBootOptions(const BootOptions& options, const std::filesystem::path& db_dir) {
    std::string quoted = fmt::format("\"{}\"", db_dir.string());
    try {
        if (!std::filesystem::exists(db_dir)) MakeSureDirectoryExists(db_dir);
    } catch (const std::exception&) {
        throw TarvelException(
            fmt::format("Could not ensure db path {} exists! Check the location is correct and that you have "
                        "permission to write to it!",
                        quoted));
    }
    if (!std::filesystem::is_directory(db_dir)) {
        throw TarvelException(fmt::format("The given db path {} is not a directory!", quoted));
    }
    if (!DirectoryIsWritable(db_dir))
        throw TarvelException(fmt::format("The given db path {} is not a writable-to!", quoted));
    SetDatabaseFolder(db_dir);
    RememberDatabaseDrive(db_dir);

    TG::no_daemons = options.no_daemons;
    TG::no_wal = options.no_wal;
    TG::db_memory_journaling = options.db_memory_journaling;
    if (options.db_synchronous_override) SetSynchronousLevel(*options.db_synchronous_override);
    TG::no_db_temp_files = options.no_db_temp_files;
    if (options.temp_dir) {
        SetEnvTempDir(*options.temp_dir);
    } else {
        // Without it SQLite prefers another folder than we and our children do.
        setenv("TMPDIR", GetCurrentTempDir().c_str(), 1);
    }
}

bool ReportBootError(const std::filesystem::path& db_dir, std::exception_ptr error) {
    std::string trace = DescribeError(error).trace;
    DebugPrint(trace);
    std::error_code ignored;
    if (db_dir.empty() || !std::filesystem::is_directory(db_dir, ignored)) return false;
    try {
        WriteFile(db_dir / "crash.log", Bytes(trace + "\n"));
    } catch (const std::exception&) {
        return false;
    }
    DebugPrint("Critical boot error occurred! Details written to crash.log!");
    return true;
}

}  // namespace tarvel

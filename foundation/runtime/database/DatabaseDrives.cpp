#include "foundation/runtime/database/DatabaseDrives.h"

#include <cstdlib>
#include <fstream>
#include <set>
#include <string>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/Machine.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel {

namespace fs = std::filesystem;

namespace {

fs::path GetListPath() {
    const char* state = std::getenv("XDG_STATE_HOME");
    return fs::path(state && *state ? state : ReplaceHome("~/.local/state")) / "tarvel" / "drives.txt";
}

std::set<fs::path> ReadMountPoints() {
    std::set<fs::path> points;
    std::ifstream list(GetListPath());
    for (std::string line; std::getline(list, line);) points.insert(line);
    return points;
}

}  // namespace

void RememberDatabaseDrive(const fs::path& folder) {
    const fs::path list = GetListPath();
    const auto point = GetMountPoint(folder);
    if (!point || list.is_relative()) return;  // a server may have no home
    const bool is_in_memory = GetDriveName(folder) == "tmpfs";
    if (IsOnFixedDisk(folder) || is_in_memory) return;
    if (ReadMountPoints().contains(*point)) return;
    std::error_code ignored;
    fs::create_directories(list.parent_path(), ignored);
    std::ofstream(list, std::ios::app) << point->string() << '\n';
}

void CheckDatabaseDrive(const fs::path& folder) {
    std::error_code error;
    // A link into a drive that is away leads nowhere.
    const fs::path target = fs::is_symlink(folder, error) ? folder.parent_path() / fs::read_symlink(folder) : folder;
    const fs::path place = fs::weakly_canonical(target, error);
    for (const fs::path& point : ReadMountPoints()) {
        // A drive that gives only errors is away, too.
        if (!PathBeginsWith(error ? target : place, point) || (!error && GetMountPoint(point) == point)) continue;
        throw TarvelException(
            fmt::format("The drive of \"{}\" is not there. Connect it, so that it is mounted at \"{}\", and start "
                        "again.\n\nIf a new database is to begin there without that drive, first remove its line from "
                        "\"{}\".",
                        folder.string(), point.string(), GetListPath().string()));
    }
}

}  // namespace tarvel

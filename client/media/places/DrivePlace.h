#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "foundation/runtime/system/Machine.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// A folder that the client fills, and its drive, the only one that may be written to: when that is pulled out or cut
// off, its mount point is left, an empty folder on another disk.
struct DrivePlace {
    explicit DrivePlace(std::filesystem::path path) : folder(std::move(path)), drive(GetDriveName(folder)) {}
    bool HasDrive() const { return GetDriveName(folder) == drive; }

    std::filesystem::path folder;
    std::optional<std::string> drive;
};

// The same from one run to the next, for a folder that the client fills by itself. Its drive counts as away when it
// does not answer, or when the folder was on a drive at an earlier call, and is now on the disk of the system or of the
// user's home. `is_new`: the user has just chosen the folder as it is. For threads that may wait for the drive.
bool IsDriveAway(TarvelDB& db, const std::filesystem::path& folder, bool is_new);

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "foundation/runtime/system/Machine.h"

namespace tarvel::client {

// A folder that the client fills, and its drive, the only one that may be written to: when that is pulled out or cut
// off, its mount point is left, an empty folder on another disk.
struct DrivePlace {
    explicit DrivePlace(std::filesystem::path path) : folder(std::move(path)), drive(GetDriveName(folder)) {}
    bool HasDrive() const { return GetDriveName(folder) == drive; }

    std::filesystem::path folder;
    std::optional<std::string> drive;
};

}  // namespace tarvel::client

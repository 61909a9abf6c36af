#pragma once

#include <filesystem>

namespace tarvel {

// While the drive of a database is not mounted, its mount point looks like a place for a new one, which the drive would
// hide later. So each user has a list of the mount points of such drives. It is kept outside all databases. On the main
// thread, before any other starts, or after all have ended.

// Call it for a folder that holds a database now, or is about to.
void RememberDatabaseDrive(const std::filesystem::path& folder);

// Call it before a database begins in the folder, which need not exist. Throws when its drive is on the list, and away.
void CheckDatabaseDrive(const std::filesystem::path& folder);

}  // namespace tarvel

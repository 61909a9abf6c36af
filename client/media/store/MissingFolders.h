#pragma once

#include <compare>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "client/media/db_actions/FileActions.h"
#include "client/media/store/FileStoreFolders.h"

namespace tarvel::client {

// A folder of the file store that is not where it should be.
struct MissingFolder {
    std::filesystem::path location;
    std::string prefix;
    auto operator<=>(const MissingFolder&) const = default;
};

// All folders of an unreadable location count as missing, without a look at its drive.
std::set<MissingFolder> FindMissingFolders(const FileStoreFolders& folders,
                                           const std::set<std::filesystem::path>& unreadable);

// Returns the new place of each missing folder that exactly one known location has.
std::vector<RepairedLocation> FindMovedFolders(const std::set<MissingFolder>& missing,
                                               const std::set<std::filesystem::path>& known_locations);

// What an interrupted move leaves behind, at either end, looks like a folder that the user has moved. So a move marks
// both ends first, with an empty file such as "f3a.moving" beside the folder, and FindMovedFolders passes them over.
void MarkAsMoving(const std::filesystem::path& location, const std::string& prefix);
// Call it once the database names this location. The other end of the move stays marked while it has such a folder.
void UnmarkAsMoving(const std::filesystem::path& location, const std::filesystem::path& other,
                    const std::string& prefix);
bool IsMovingMark(const std::filesystem::path& path);

// For the user. One line for each pair of locations: "256 moved from A to B".
std::string DescribeMovedFolders(const std::vector<RepairedLocation>& moved);
// Lists each location with its missing prefixes.
std::string DescribeMissingFolders(const std::set<MissingFolder>& missing);

}  // namespace tarvel::client

#pragma once

#include <compare>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "client/media/FileActions.h"
#include "client/media/FileStoreFolders.h"

namespace tarvel::client {

// A folder of the file store that is not where it should be.
struct MissingFolder {
    std::filesystem::path location;
    std::string prefix;
    auto operator<=>(const MissingFolder&) const = default;
};

std::set<MissingFolder> FindMissingFolders(const FileStoreFolders& folders);

// Where they went, as far as exactly one of the known locations has a folder of that name.
std::vector<RepairedLocation> FindMovedFolders(const std::set<MissingFolder>& missing,
                                               const std::set<std::filesystem::path>& known_locations);

// What an interrupted move has left behind looks like a moved folder too, but lacks many of the library's files, which
// are given by prefix; whether it is the true one, only the user can say. A few files may have been lost at any time.
void DropUnfinishedMoves(std::vector<RepairedLocation>& moved, const std::map<std::string, std::vector<Hash>>& files);

// For the user. One line for each pair of locations: "256 moved from A to B".
std::string DescribeMovedFolders(const std::vector<RepairedLocation>& moved);
// Each location with its prefixes.
std::string DescribeMissingFolders(const std::set<MissingFolder>& missing);

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <map>
#include <set>

#include "client/media/db_actions/FileActions.h"

namespace tarvel::client {

// Where the file store's prefix folders are and where the user wants them, with the rules for changing that. A value.
// The changes throw VetoException with a text for the user.
struct LocationPlan {
    using Path = std::filesystem::path;
    using Shares = std::pair<double, double>;  // of all files, and of all thumbnails

    std::map<std::string, Path> current;  // by prefix
    IdealLocations ideal;

    std::set<Path> GetLocations() const;
    double GetWeight(const Path& location) const;  // 0 without one
    Shares GetCurrentShares(const Path& location) const;
    Shares GetIdealShares(const Path& location) const;
    bool HoldsFiles(const Path& location) const { return GetCurrentShares(location).first > 0; }

    bool CanIncrease(const Path& location) const;
    bool CanDecrease(const Path& location) const;

    void Add(const Path& location);
    void Increase(const Path& location);
    void Decrease(const Path& location);  // the last unit of weight removes the location
    void SetThumbnailOverride(const Path& location);
};

// "1.2GB - 50.0% files,100.0% thumbnails"
std::string DescribeUsage(LocationPlan::Shares shares, double file_bytes, double thumbnail_bytes);

}  // namespace tarvel::client

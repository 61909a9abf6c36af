#include "client/gui/manage/files/LocationPlan.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {
namespace {

// Refuses a location inside a prefix folder such as "f3a": it would be moved together with that folder.
void RefuseInsidePrefixFolder(const LocationPlan& plan, const LocationPlan::Path& location) {
    for (const auto& [prefix, prefix_location] : plan.current) {
        const LocationPlan::Path folder = prefix_location / prefix;
        if (std::ranges::mismatch(folder, location).in1 == folder.end())
            throw VetoException(
                fmt::format("\"{}\" is one of the client's own storage folders! Please choose a location outside it.",
                            folder.string()));
    }
}

}  // namespace

std::set<LocationPlan::Path> LocationPlan::GetLocations() const {
    std::set<Path> locations;
    for (const auto& [prefix, location] : current) locations.insert(location);
    for (const auto& [location, weight] : ideal.weights) locations.insert(location);
    if (ideal.thumbnail_override) locations.insert(*ideal.thumbnail_override);
    return locations;
}

double LocationPlan::GetWeight(const Path& location) const {
    const auto found = ideal.weights.find(location);
    return found == ideal.weights.end() ? 0 : found->second;
}

LocationPlan::Shares LocationPlan::GetCurrentShares(const Path& location) const {
    Shares shares{0, 0};
    for (const auto& [prefix, prefix_location] : current) {
        if (prefix_location != location) continue;
        if (prefix.starts_with('f')) shares.first += 1.0 / 256;
        if (prefix.starts_with('t')) shares.second += 1.0 / 256;
    }
    return shares;
}

LocationPlan::Shares LocationPlan::GetIdealShares(const Path& location) const {
    double total = 0;
    for (const auto& [other, weight] : ideal.weights) total += weight;
    const double files = total > 0 ? GetWeight(location) / total : 0;
    if (!ideal.thumbnail_override) return {files, files};
    return {files, location == *ideal.thumbnail_override ? 1 : 0};
}

bool LocationPlan::CanIncrease(const Path& location) const {
    return ideal.weights.contains(location) ? ideal.weights.size() > 1 : HoldsFiles(location);
}

bool LocationPlan::CanDecrease(const Path& location) const {
    return ideal.weights.contains(location) && (GetWeight(location) > 1 || ideal.weights.size() > 1);
}

void LocationPlan::Add(const Path& location) {
    if (ideal.weights.contains(location)) throw VetoException("You already have that location entered!");
    if (location == ideal.thumbnail_override)
        throw VetoException("That path is already used as the special thumbnail location--please choose another.");
    RefuseInsidePrefixFolder(*this, location);
    ideal.weights[location] = 1;
}

void LocationPlan::Increase(const Path& location) {
    if (!ideal.weights.contains(location)) return Add(location);
    ideal.weights[location] += 1;
}

void LocationPlan::Decrease(const Path& location) {
    if (!ideal.weights.contains(location)) throw VetoException("Please select a location with weight.");
    if (GetWeight(location) > 1) {
        ideal.weights[location] -= 1;
        return;
    }
    if (ideal.weights.size() == 1)
        throw VetoException(
            "You cannot empty every single current file location--please add a new place for the files to be moved to "
            "and then try again.");
    ideal.weights.erase(location);
}

void LocationPlan::SetThumbnailOverride(const Path& location) {
    if (ideal.weights.contains(location))
        throw VetoException("That path already exists as a regular file location! Please choose another.");
    RefuseInsidePrefixFolder(*this, location);
    ideal.thumbnail_override = location;
}

std::string DescribeUsage(LocationPlan::Shares shares, double file_bytes, double thumbnail_bytes) {
    const auto [files, thumbnails] = shares;
    if (files == 0 && thumbnails == 0) return "nothing";

    std::vector<std::string> parts;
    if (files == thumbnails) {
        parts.push_back(ConvertFloatToPercentage(files) + " everything");
    } else {
        if (files > 0) parts.push_back(ConvertFloatToPercentage(files) + " files");
        if (thumbnails > 0) parts.push_back(ConvertFloatToPercentage(thumbnails) + " thumbnails");
    }
    const auto bytes = static_cast<int64_t>(files * file_bytes + thumbnails * thumbnail_bytes);
    return fmt::format("{} - {}", ToHumanBytes(bytes), JoinTexts(parts, ","));
}

}  // namespace tarvel::client

#include "client/media/MissingFolders.h"

#include <algorithm>
#include <map>

#include "foundation/base/HumanTexts.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

bool IsFolder(const fs::path& path) {
    std::error_code error;  // as good as missing
    return fs::is_directory(path, error);
}

}  // namespace

std::set<MissingFolder> FindMissingFolders(const FileStoreFolders& folders) {
    std::set<MissingFolder> missing;
    for (const auto& [prefix, location] : folders.GetLocations()) {
        if (!IsFolder(location / prefix)) missing.insert({location, prefix});
    }
    return missing;
}

std::vector<RepairedLocation> FindMovedFolders(const std::set<MissingFolder>& missing,
                                               const std::set<fs::path>& known_locations) {
    std::vector<RepairedLocation> moved;
    for (const auto& [location, prefix] : missing) {
        std::vector<fs::path> candidates;
        for (const fs::path& other : known_locations) {
            if (other != location && IsFolder(other / prefix)) candidates.push_back(other);
        }
        if (candidates.size() == 1) moved.push_back({location, prefix, candidates.front()});
    }
    return moved;
}

bool HoldsAllFiles(const fs::path& folder, const std::vector<Hash>& hashes) {
    std::set<std::string> names;
    std::error_code error;  // as good as missing
    for (fs::directory_iterator file(folder, error), end; !error && file != end; file.increment(error)) {
        names.insert(file->path().stem());
    }
    return std::ranges::all_of(hashes, [&](const Hash& hash) { return names.contains(hash.ToHex()); });
}

std::string DescribeMovedFolders(const std::vector<RepairedLocation>& moved) {
    std::map<std::pair<fs::path, fs::path>, int64_t> counts;
    for (const auto& [wrong_folder, prefix, right_folder] : moved) ++counts[{wrong_folder, right_folder}];
    std::set<std::string> lines;
    for (const auto& [locations, count] : counts) {
        lines.insert(ToHumanInt(count) + " moved from " + locations.first.string() + " to " +
                     locations.second.string());
    }
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : "\n") + line;
    return text;
}

std::string DescribeMissingFolders(const std::set<MissingFolder>& missing) {
    constexpr int prefixes_in_line = 32;
    std::string text;
    fs::path current;
    int count = 0;
    for (const auto& [location, prefix] : missing) {  // sorted by location
        if (count == 0 || location != current) {
            text += (text.empty() ? "" : "\n") + location.string() + "\n    " + prefix;
            current = location;
            count = 1;
        } else {
            text += (count++ % prefixes_in_line == 0 ? "\n" : ", ") + prefix;
        }
    }
    return text;
}

}  // namespace tarvel::client

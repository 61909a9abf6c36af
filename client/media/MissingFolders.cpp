#include "client/media/MissingFolders.h"

#include <algorithm>
#include <map>

#include "foundation/base/HumanTexts.h"
#include "foundation/base/Print.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

bool IsFolder(const fs::path& path) {
    std::error_code error;  // as good as missing
    return fs::is_directory(path, error);
}

int64_t CountLackingFiles(const fs::path& folder, const std::vector<Hash>& hashes) {
    std::set<std::string> names;
    std::error_code error;  // as good as missing
    for (fs::directory_iterator file(folder, error), end; !error && file != end; file.increment(error)) {
        names.insert(file->path().stem());
    }
    return std::ranges::count_if(hashes, [&](const Hash& hash) { return !names.contains(hash.ToHex()); });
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

void DropUnfinishedMoves(std::vector<RepairedLocation>& moved, const std::map<std::string, std::vector<Hash>>& files) {
    constexpr int64_t files_for_each_lost_one = 10;
    struct Count {
        int64_t wanted = 0;
        int64_t lacking = 0;
    };
    std::map<std::pair<fs::path, fs::path>, Count> counts;
    for (const auto& [wrong_folder, prefix, right_folder] : moved) {
        if (!files.contains(prefix)) continue;
        Count& count = counts[{wrong_folder, right_folder}];
        count.wanted += std::ssize(files.at(prefix));
        count.lacking += CountLackingFiles(right_folder / prefix, files.at(prefix));
    }
    for (const auto& [locations, count] : counts) {
        if (count.lacking * files_for_each_lost_one <= count.wanted) continue;
        Print(locations.second.string() + " has folders that are missing in " + locations.first.string() +
              ", but lacks " + ToHumanInt(count.lacking) + " of their " + ToHumanInt(count.wanted) + " files.");
        std::erase_if(moved, [&](const RepairedLocation& folder) {
            return std::pair(folder.wrong_folder, folder.right_folder) == locations;
        });
    }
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

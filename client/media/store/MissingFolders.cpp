#include "client/media/store/MissingFolders.h"

#include <cerrno>
#include <fcntl.h>
#include <map>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr const char* MARK_EXTENSION = ".moving";

bool IsFolder(const fs::path& path) {
    std::error_code error;  // a path that cannot be read counts as missing
    return fs::is_directory(path, error);
}

// Returns the names of the folders in a location, as far as it can be read. On a slow drive, this takes as long as a
// look at one of them.
std::set<std::string> ListFolders(const fs::path& location) {
    std::set<std::string> names;
    std::error_code error;
    for (fs::directory_iterator entry(location, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code ignored;
        if (entry->is_directory(ignored)) names.insert(entry->path().filename());
    }
    return names;
}

fs::path GetMark(const fs::path& location, const std::string& prefix) {
    return location / (prefix + MARK_EXTENSION);
}

}  // namespace

std::set<MissingFolder> FindMissingFolders(const FileStoreFolders& folders, const std::set<fs::path>& unreadable) {
    std::set<MissingFolder> missing;
    std::map<fs::path, std::set<std::string>> found;
    for (const auto& [prefix, location] : folders.GetLocations()) {
        if (unreadable.contains(location)) {
            missing.insert({location, prefix});
            continue;
        }
        if (!found.contains(location)) found[location] = ListFolders(location);
        if (!found[location].contains(prefix) && !IsFolder(location / prefix)) missing.insert({location, prefix});
    }
    return missing;
}

std::vector<RepairedLocation> FindMovedFolders(const std::set<MissingFolder>& missing,
                                               const std::set<fs::path>& known_locations) {
    std::vector<RepairedLocation> moved;
    for (const auto& [location, prefix] : missing) {
        std::vector<fs::path> candidates;
        for (const fs::path& other : known_locations) {
            if (other == location || !IsFolder(other / prefix) || IsOfUser(other / prefix)) continue;
            if (std::error_code error; !fs::exists(GetMark(other, prefix), error) && !error) {
                candidates.push_back(other);
            } else {
                Print(fmt::format("{} may lack files: {} says that it was left by a move that did not end.",
                                  (other / prefix).string(), GetMark(other, prefix).string()));
            }
        }
        if (candidates.size() == 1) moved.push_back({location, prefix, candidates.front()});
    }
    return moved;
}

void MarkAsMoving(const fs::path& location, const std::string& prefix) {
    const FileDescriptor mark(open(GetMark(location, prefix).c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
    // Other errors are ignored, so that files can be moved off a drive that is full or read-only.
    if (!mark && errno == ENOENT) throw DirectoryMissingException(location.string() + " was not found!");
}

void UnmarkAsMoving(const fs::path& location, const fs::path& other, const std::string& prefix) {
    std::error_code ignored;
    fs::remove(GetMark(location, prefix), ignored);
    // Both calls look at the same drive, though it may be unplugged and plugged in again between them.
    const FileDescriptor folder(open(other.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder && faccessat(folder.get(), prefix.c_str(), F_OK, 0) != 0 && errno == ENOENT) {
        unlinkat(folder.get(), GetMark({}, prefix).c_str(), 0);
    }
}

bool IsMovingMark(const fs::path& path) {
    return path.extension() == MARK_EXTENSION;
}

std::string DescribeMovedFolders(const std::vector<RepairedLocation>& moved) {
    std::map<std::pair<fs::path, fs::path>, int64_t> counts;
    for (const auto& [wrong_folder, prefix, right_folder] : moved) ++counts[{wrong_folder, right_folder}];
    std::set<std::string> lines;
    for (const auto& [locations, count] : counts) {
        lines.insert(fmt::format("{} moved from {} to {}", ToHumanInt(count), locations.first.string(),
                                 locations.second.string()));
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
            text += fmt::format("{}{}\n    {}", text.empty() ? "" : "\n", location.string(), prefix);
            current = location;
            count = 1;
        } else {
            text += (count++ % prefixes_in_line == 0 ? "\n" : ", ") + prefix;
        }
    }
    return text;
}

}  // namespace tarvel::client

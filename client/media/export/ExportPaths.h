#pragma once

#include <unordered_map>
#include <unordered_set>

#include "client/media/export/ExportPhrase.h"
#include "foundation/base/model/Constants.h"

namespace tarvel::client {

struct LegacyOptions;

// The default folder for manual exports. The one in the user's home is created if it is missing.
std::filesystem::path GetExportPath(const LegacyOptions& options);

// The destinations of one export. It never looks at the disk. It has no lock; copy it for another thread.
class ExportPaths {
public:
    using Path = std::filesystem::path;

    // Throws ParseException for a bad phrase.
    ExportPaths(const Path& folder, const std::string& phrase, size_t max_name_bytes = MAX_NAME_BYTES);

    const Path& GetFolder() const { return folder_; }  // absolute and normalised, like all the paths
    bool IsInFolder(const Path& path) const;           // by whole path components

    // The path that the phrase gives the file.
    Path GetPlainPath(const MediaResult& media) const { return MakePath(media, std::nullopt); }
    // Marks the path as taken, and returns whether it was free.
    bool Take(const Path& path);
    bool IsTaken(const Path& path) const;
    // Takes the plain path, or else the first free one with a number appended.
    Path TakeFreePath(const MediaResult& media);
    // Call it before a path is taken, for a drive that ignores case. Windows and macOS always do.
    void IgnoreCase() { ignores_case_ = true; }

private:
    Path MakePath(const MediaResult& media, std::optional<int64_t> append_number) const;
    std::string GetComparableText(const Path& path) const;

    Path folder_;
    ExportTerms terms_;
    size_t max_name_bytes_;
    bool ignores_case_ = !PLATFORM_LINUX;
    std::unordered_set<std::string> taken_;
    std::unordered_map<std::string, int64_t> last_numbers_;  // by plain path, so that equal names take linear time
};

}  // namespace tarvel::client

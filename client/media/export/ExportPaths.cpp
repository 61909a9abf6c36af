#include "client/media/export/ExportPaths.h"

#include <cstdlib>

#include "client/core/options/LegacyOptions.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

fs::path NormaliseFolder(const fs::path& folder) {
    const fs::path normal = fs::absolute(folder).lexically_normal();
    return normal.has_filename() ? normal : normal.parent_path();
}

}  // namespace

fs::path GetExportPath(const LegacyOptions& options) {
    if (options.export_path && !options.export_path->empty()) return ConvertPortablePathToAbsPath(*options.export_path);
    const char* home = std::getenv("HOME");
    const fs::path folder = (home && *home ? fs::path(home) : GetDatabaseFolder().parent_path()) / "tarvel_export";
    std::error_code reported_by_the_export;
    fs::create_directories(folder, reported_by_the_export);
    return folder;
}

ExportPaths::ExportPaths(const Path& folder, const std::string& phrase, size_t max_name_bytes)
    : folder_(NormaliseFolder(folder)), terms_(ParseExportPhrase(phrase)), max_name_bytes_(max_name_bytes) {}

bool ExportPaths::IsInFolder(const Path& path) const {
    return PathBeginsWith(path, folder_);
}

bool ExportPaths::Take(const Path& path) {
    return taken_.insert(GetComparableText(path)).second;
}

bool ExportPaths::IsTaken(const Path& path) const {
    return taken_.contains(GetComparableText(path));
}

fs::path ExportPaths::TakeFreePath(const MediaResult& media) {
    Path path = GetPlainPath(media);
    if (Take(path)) return path;
    int64_t& number = last_numbers_[GetComparableText(path)];
    do {
        path = MakePath(media, ++number);
    } while (!Take(path));
    return path;
}

std::string ExportPaths::GetComparableText(const Path& path) const {
    return ignores_case_ ? ToLower(path.string()) : path.string();
}

fs::path ExportPaths::MakePath(const MediaResult& media, std::optional<int64_t> append_number) const {
    return (folder_ / GenerateExportFilename(folder_, media, terms_, append_number, max_name_bytes_))
        .lexically_normal();
}

}  // namespace tarvel::client

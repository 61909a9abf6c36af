#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace tarvel::client {

// The pattern that names exported files: literal text, [namespace], (tag), {tags}, {nn tags} and {hash}. Any thread may
// call these functions.

class MediaResult;

inline constexpr size_t MAX_PATH_LENGTH = 240;  // characters
inline constexpr size_t MAX_NAME_BYTES = 255;

struct ExportTerm {
    enum Type { STRING, NAMESPACE, PREDICATE, TAG };
    Type type;
    std::string text;

    bool operator==(const ExportTerm&) const = default;
};
using ExportTerms = std::vector<ExportTerm>;

// Throws ParseException for a bracket that is not closed.
ExportTerms ParseExportPhrase(const std::string& phrase);

// The file's name, with its extension, cut to fit the folder and the file system. It is the hash where the terms give
// nothing. Throws when the folder's path leaves no room for a name.
std::string GenerateExportFilename(const std::filesystem::path& destination_folder, const MediaResult& media,
                                   const ExportTerms& terms, std::optional<int64_t> append_number = std::nullopt,
                                   size_t max_name_bytes = MAX_NAME_BYTES);

}  // namespace tarvel::client

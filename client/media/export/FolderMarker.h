#pragma once

#include <filesystem>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"

// The hidden file by which an export folder that deletes anything, in its place or in the library, is known again
// whatever else is in it: sticks often have the same name, and so take each other's place, and a drive that is away may
// leave an empty folder. Any thread but the database's may call these functions.

namespace tarvel::client {

// Text, which import folders ignore.
inline constexpr char FOLDER_MARKER_NAME[] = ".tarvel_export_folder.txt";

// Whether the folder's marker has one of these ids.
bool HasMarker(const std::filesystem::path& folder, const std::vector<Bytes>& ids);
// Whether the folder is the one that got the last of these ids, even if its marker is gone: other programs may empty it
// completely, so the folder itself has the id, too, as an attribute, where the drive keeps those. An earlier id may be
// that of a mount point, which was marked while its drive was away.
bool WasMarkedLast(const std::filesystem::path& folder, const std::vector<Bytes>& ids);
// Marks the folder, and returns the id to be stored with the export folder. Regular ones may share a folder, and so
// take over the id that it has. Throws when the marker cannot be written.
Bytes MarkFolder(const std::filesystem::path& folder, ExportFolderType type);

}  // namespace tarvel::client

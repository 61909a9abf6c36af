#pragma once

#include <filesystem>
#include <vector>

#include "foundation/base/Bytes.h"

// The hidden file by which a synchronised export folder is known again whatever else is in it: sticks often have the
// same name, and so take each other's place. Any thread but the database's may call these functions.

namespace tarvel::client {

// Text, which import folders ignore.
inline constexpr char FOLDER_MARKER_NAME[] = ".tarvel_export_folder.txt";

// Whether the folder's marker has one of these ids.
bool HasMarker(const std::filesystem::path& folder, const std::vector<Bytes>& ids);
// Replaces any marker in the folder. Throws when it cannot be written.
void WriteMarker(const std::filesystem::path& folder, const Bytes& id);

}  // namespace tarvel::client

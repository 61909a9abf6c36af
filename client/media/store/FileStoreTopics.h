#pragma once

#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"

namespace tarvel::client {

namespace topic {

// Thumbnails of these files were written: forget the old ones, then show the new ones.
inline constexpr Topic<std::vector<Hash>> clear_thumbnails{"clear_thumbnails"};
inline constexpr Topic<std::vector<Hash>> new_thumbnails{"new_thumbnails"};

inline constexpr Topic<> notify_files_maintenance_done{"notify_files_maintenance_done"};  // its counts have changed

}  // namespace topic
}  // namespace tarvel::client

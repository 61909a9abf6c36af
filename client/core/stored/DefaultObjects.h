#pragma once

#include <filesystem>
#include <vector>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// The objects of the wanted types among those that the pictures of a folder hold, alone or in lists. What cannot be
// read is left out: the folder of default objects may hold more than this version knows.
std::vector<SerialisablePtr> GetDefaultObjectsFromPNGs(const std::filesystem::path& folder,
                                                       const std::vector<SerialisableType>& allowed_types);

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <string>

#include "foundation/base/Bytes.h"

namespace tarvel::client {

// Keeps data that the database cannot hold in a file of its own beside it, readable by its owner only: "(description)
// at 2019-08-30 14-05-59 0123abcd.json". Gives the file's path. Throws when it cannot be written.
std::filesystem::path WriteSideFile(const std::filesystem::path& folder, const std::string& description,
                                    const Bytes& data);

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <vector>

namespace tarvel::client {

// All files among the paths and in the folders among them, however deep; in human order if wanted, or else level by
// level. For local imports. Throws ShutdownException as soon as the window closes.
std::vector<std::filesystem::path> GetAllFilePaths(const std::vector<std::filesystem::path>& raw_paths,
                                                   bool do_human_sort = true);

}  // namespace tarvel::client

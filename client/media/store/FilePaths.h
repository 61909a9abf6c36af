#pragma once

#include <filesystem>
#include <vector>

namespace tarvel::client {

// Returns all files among the paths and in the folders among them, however deep: in human order, or else level by
// level. What a system keeps on a drive, such as its recycle bin, is left out, unless it is one of the paths. So is
// what is hidden, and `hidden` gets that, if it is given. A folder that cannot be listed is returned itself, so that an
// import reports it as inaccessible. Throws ShutdownException as soon as the main window closes.
std::vector<std::filesystem::path> GetAllFilePaths(const std::vector<std::filesystem::path>& raw_paths,
                                                   bool do_human_sort = true,
                                                   std::vector<std::filesystem::path>* hidden = nullptr);

}  // namespace tarvel::client

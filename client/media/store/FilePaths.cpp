#include "client/media/store/FilePaths.h"

#include <set>
#include <string>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/RecycleBin.h"

namespace tarvel::client {

namespace fs = std::filesystem;

std::vector<fs::path> GetAllFilePaths(const std::vector<fs::path>& raw_paths, bool do_human_sort,
                                      std::vector<fs::path>* hidden) {
    std::vector<std::string> files;
    std::set<fs::path> seen_folders;  // a link may lead to a folder above it
    // A directory_entry knows its type from the listing, so only links need a system call.
    std::vector<fs::directory_entry> level;
    for (const fs::path& path : raw_paths) {
        std::error_code error;
        level.emplace_back(path, error);
    }
    while (!level.empty()) {
        std::vector<fs::directory_entry> next_level;
        for (const fs::directory_entry& item : level) {
            if (TG::view_shutdown) throw ShutdownException("The window is closing!");
            const fs::path& path = item.path();
            std::error_code error;
            if (!item.is_directory(error)) {
                if (item.is_regular_file(error) || item.exists(error)) files.push_back(path.string());
                continue;
            }
            if (!seen_folders.insert(fs::canonical(path, error)).second) continue;
            for (fs::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error)) {
                std::error_code broken_link;
                if (entry->is_directory(broken_link) && IsSystemFolder(*entry)) continue;
                if (!IsHidden(*entry)) {
                    next_level.push_back(*entry);
                } else if (hidden) {
                    hidden->push_back(*entry);
                }
            }
            if (!error) continue;
            Print(fmt::format("Could not list {}: {}", path.string(), error.message()));
            files.push_back(path.string());
        }
        level = std::move(next_level);
    }
    if (do_human_sort) HumanTextSort(files);
    return {files.begin(), files.end()};
}

}  // namespace tarvel::client

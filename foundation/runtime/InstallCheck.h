#pragma once

#include <filesystem>
#include <functional>
#include <string>

namespace tarvel {

// Refuses an installation folder that still holds files of an older, incompatible build; the first thing that both
// programs do. Prints what is wrong, shows it through the given operation, if any, and throws.
void CheckInstallation(const std::filesystem::path& folder, const std::function<void(const std::string&)>& show = {});

}  // namespace tarvel

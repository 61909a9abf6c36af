#pragma once

#include <filesystem>

namespace tarvel {

// The first thing that both programs do. Throws if the installation folder still holds files of an older, incompatible
// build; the exception's text tells the user what to do.
void CheckInstallation(const std::filesystem::path& folder);

}  // namespace tarvel

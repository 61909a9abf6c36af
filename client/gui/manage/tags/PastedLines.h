#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Tags and URLs that the user pastes or imports: the trimmed lines that are not empty. Both throw VetoException with a
// message for the user when there is no text.
namespace tarvel::client {

std::vector<std::string> GetClipboardLines();                               // GUI thread only
std::vector<std::string> ReadFileLines(const std::filesystem::path& path);  // of UTF-8; for a worker

}  // namespace tarvel::client

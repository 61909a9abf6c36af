#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/base/model/Constants.h"

namespace tarvel {

// Opening files and folders in the desktop's own programs. Each call returns at once: a short background thread starts
// the program, shows a failure, and waits for the program's end. The programs outlive this one. Any thread may call
// these.

// Opens a file with the program of a command template, in which %path% stands for the file; by default with the
// desktop's program for it.
void LaunchFile(const std::filesystem::path& path, const std::optional<std::string>& command_template = std::nullopt);

// The same for a URL, by default with the desktop's web browser.
void LaunchURL(const std::string& url, const std::optional<std::string>& command_template = std::nullopt);

// Shows a folder in the file manager.
void LaunchDirectory(const std::filesystem::path& path);

// Shows a file, selected, in the file manager. Throws "Linux cannot open file locations!" there.
void OpenFileLocation(const std::filesystem::path& path);

// The command template of this platform.
std::string GetDefaultLaunchPath();

// The arguments of a template, split by the quoting rules of a shell. The path is put in afterwards, so that no letter
// in it changes them. It is the last argument of a template that is only a program's name. Throws ParseException when a
// quote is not closed.
std::vector<std::string> SplitLaunchCommand(std::string_view command_template, const std::filesystem::path& path);

// Ends the background threads, not the programs. Called once, before main returns.
void FinishLaunching();

}  // namespace tarvel

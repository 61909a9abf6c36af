#pragma once

#include <filesystem>

// Names for exported files that their drive takes. Drives with Windows' rules, such as most USB sticks, refuse letters
// that tags often have. The functions look at the disk. Any thread but the database's may call them.

namespace tarvel::client {

class ExportPaths;
class MediaResult;

// Whether the folder's drive finds a file under any capitals.
bool IgnoresCase(const std::filesystem::path& folder);

// The path with "_" for what Windows refuses in a name.
std::filesystem::path ReplaceRefusedLetters(const std::filesystem::path& path);
// The path, or if its drive or Windows refuses that name, the one with "_".
std::filesystem::path GetPathOnDrive(const std::filesystem::path& path);

// The same for a path that is taken. If the one on the drive is taken, too, the file gets the next free one.
std::filesystem::path TakePathOnDrive(std::filesystem::path path, const MediaResult& media, ExportPaths& paths);
std::filesystem::path TakeFreePathOnDrive(const MediaResult& media, ExportPaths& paths);

}  // namespace tarvel::client

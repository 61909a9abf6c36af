#pragma once

#include <filesystem>

// Names for exported files that their drive takes, and that Windows can open if it may ever read the drive, as a USB
// stick or a share. Tags often have letters that Windows refuses. The functions look at the disk. Any thread but the
// database's may call them.

namespace tarvel::client {

class ExportPaths;
class MediaResult;

// Whether Windows may read the path's drive, and so takes names for the same that differ in capitals only.
bool IsForWindows(const std::filesystem::path& path);

// The path, with "_" for what Windows refuses in a name if the drive is one for Windows. A file that is there already
// keeps its name.
std::filesystem::path GetPathOnDrive(const std::filesystem::path& path);

// The same for a path that is taken. If the one on the drive is taken, too, the file gets the next free one.
std::filesystem::path TakePathOnDrive(std::filesystem::path path, const MediaResult& media, ExportPaths& paths);
std::filesystem::path TakeFreePathOnDrive(const MediaResult& media, ExportPaths& paths);

}  // namespace tarvel::client

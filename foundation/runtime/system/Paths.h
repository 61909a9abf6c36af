#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace tarvel {

// Paths as they are stored, made and checked. Any thread may call these.

// The database folder of this run, the base of stored paths. Set once at boot; the working folder until then.
void SetDatabaseFolder(const std::filesystem::path& folder);
std::filesystem::path GetDatabaseFolder();

// Stored paths are relative to a base (by default the database folder) when they lie inside it, so that the whole
// folder can be moved; others are kept as they are.
std::string ConvertAbsPathToPortablePath(const std::filesystem::path& path,
                                         const std::filesystem::path& base = GetDatabaseFolder());
// A normalised absolute path. Paths stored on Windows work, too.
std::filesystem::path ConvertPortablePathToAbsPath(std::string_view portable_path,
                                                   const std::filesystem::path& base = GetDatabaseFolder());

// A path as people type it: a leading "~" is their home folder.
std::string ReplaceHome(const std::string& path);

// The path itself, or with the first free one of "_0", "_1", ... before its extension.
std::filesystem::path AppendPathUntilNoConflicts(const std::filesystem::path& path);

// None of them may be in the name of a file on Windows, or on a drive with its rules.
inline constexpr std::string_view LETTERS_REFUSED_BY_WINDOWS = "\\/:*?\"<>|";

// Replaces what a file's name cannot hold by "_".
std::string SanitizeFilename(std::string_view name);

// Whether both paths lead to one file or folder, whatever links, mounts and spellings they take. Returns false when one
// is missing. fs::equivalent is not enough before anything is deleted: some drives ignore case, but give a file another
// inode under each spelling.
bool PathsAreSame(const std::filesystem::path& first, const std::filesystem::path& second);
// Whether the path is the folder or lies somewhere in it, whatever links and mounts lead there. The folder must exist.
bool PathIsSameOrInside(const std::filesystem::path& path, const std::filesystem::path& folder);
// The same by the names alone, for paths that need not exist: both absolute, or both relative to one folder. It does
// not look at the disk, so before anything is deleted or overwritten, ask PathIsSameOrInside.
bool PathBeginsWith(const std::filesystem::path& path, const std::filesystem::path& folder);

void MakeSureDirectoryExists(const std::filesystem::path& folder);  // with its parents
// Makes a folder that only its owner can enter. An existing one stays as it is. Its parent must exist.
void MakePrivateDirectory(const std::filesystem::path& folder);

// Lets the owner read and write, and everybody read. A failure is only logged.
void MakeFileWritable(const std::filesystem::path& path);
// Lets only the owner read and write, where the drive knows permissions. Nothing happens for a missing file.
void MakeFilePrivate(const std::filesystem::path& path);

// Returns whether no other process is using the path. A path in use is logged.
bool PathIsFree(const std::filesystem::path& path);
// Whether a user's file is complete, as far as can be told: no process has it open to write. Unlike PathIsFree, this
// also works on Linux and on read-only disks. A file that is in use is logged.
bool PathIsFreeToImport(const std::filesystem::path& path);
// Returns the paths that are not in use. Throws ShutdownException when the thread is shutting down.
std::vector<std::filesystem::path> FilterFreePaths(const std::vector<std::filesystem::path>& paths);

}  // namespace tarvel

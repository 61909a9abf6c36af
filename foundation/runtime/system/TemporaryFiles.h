#pragma once

#include <filesystem>
#include <string_view>

#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel {

// Temporary files and folders. Their names begin with "tarvel", only their owner may read them, and they are deleted
// with the object that stands for them. Any thread may use these functions.

// Closes and deletes its file. A file that cannot be deleted yet, since another program holds it, is remembered for
// CleanUpOldTempPaths.
class TemporaryFile {
public:
    ~TemporaryFile();
    TemporaryFile(TemporaryFile&& other) noexcept;
    TemporaryFile& operator=(TemporaryFile&& other) noexcept;

    const std::filesystem::path& path() const { return path_; }
    FileDescriptor& handle() { return handle_; }  // open for reading and writing; may be closed early

    // Renames the file to its destination on the same disk, replacing any file there, and gives up ownership. Throws on
    // failure, and then still owns it.
    void MoveTo(const std::filesystem::path& destination);

private:
    friend TemporaryFile GetTempPath(std::string_view, const std::filesystem::path&);
    TemporaryFile(std::filesystem::path path, FileDescriptor handle);

    std::filesystem::path path_;  // empty: moved away
    FileDescriptor handle_;
};

// Deletes its folder with all that is in it.
class TemporaryDirectory {
public:
    ~TemporaryDirectory();
    TemporaryDirectory(TemporaryDirectory&& other) noexcept;
    TemporaryDirectory& operator=(TemporaryDirectory&& other) noexcept;

    const std::filesystem::path& path() const { return path_; }

private:
    friend TemporaryDirectory GetTempDir(const std::filesystem::path&);
    explicit TemporaryDirectory(std::filesystem::path path);

    std::filesystem::path path_;
};

// Make a new file or folder in the given folder, or else in the process's temporary folder. The suffix ends the name.
TemporaryFile GetTempPath(std::string_view suffix = {}, const std::filesystem::path& folder = {});
TemporaryDirectory GetTempDir(const std::filesystem::path& folder = {});
// Whether GetTempPath could have made this path.
bool IsTemporaryName(const std::filesystem::path& path);

// The folder that new temporary files of this process, of its children and of SQLite go to.
std::filesystem::path GetCurrentTempDir();
// Call it before any thread starts: it changes the environment. Throws when the folder is missing or cannot be used.
void SetEnvTempDir(const std::filesystem::path& folder);

bool DirectoryIsWritable(const std::filesystem::path& folder);  // whether a file can be made in it

// Tries again to delete what was still in use: a minute after the failure at the earliest, and for ten minutes at
// most. Called every five minutes.
void CleanUpOldTempPaths();

}  // namespace tarvel

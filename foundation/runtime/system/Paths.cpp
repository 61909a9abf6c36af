#include "foundation/runtime/system/Paths.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

namespace fs = std::filesystem;

namespace {

Mutex database_folder_lock;
fs::path database_folder GUARDED_BY(database_folder_lock);

// Without ".", ".." and a "/" at the end.
fs::path Simplify(const fs::path& path) {
    fs::path simple = path.lexically_normal();
    return simple.has_filename() || !simple.has_relative_path() ? simple : simple.parent_path();
}

fs::path Normalise(const fs::path& path) {
    return Simplify(fs::absolute(path));
}

bool IsListed(const fs::path& path) {
    std::error_code error;
    for (fs::directory_iterator entry(path.parent_path(), error), end; !error && entry != end; entry.increment(error)) {
        if (entry->path().filename() == path.filename()) return true;
    }
    return false;
}

// Whether a drive that ignores case finds one file under both paths, which exist and are canonical. It lists the file
// under one name only.
bool AreSpellingsOfOne(const fs::path& first, const fs::path& second) {
    if (first == second) return true;
    const fs::path name = first.filename(), other_name = second.filename();
    if (name != other_name && ToLower(name.native()) != ToLower(other_name.native())) return false;
    return AreSpellingsOfOne(first.parent_path(), second.parent_path()) &&
           (name == other_name || !IsListed(first) || !IsListed(second));
}

// Closing any descriptor of such a file drops SQLite's locks on it, for the whole process.
bool IsDatabaseFile(const fs::path& path) {
    std::error_code error;
    return (path.extension() == ".db" || path.extension() == ".db-shm") &&
           fs::equivalent(fs::canonical(path, error).parent_path(), GetDatabaseFolder(), error);
}

}  // namespace

void SetDatabaseFolder(const fs::path& folder) {
    Lock lock(database_folder_lock);
    database_folder = Normalise(folder);
}

fs::path GetDatabaseFolder() {
    Lock lock(database_folder_lock);
    return database_folder.empty() ? fs::current_path() : database_folder;
}

std::string ConvertAbsPathToPortablePath(const fs::path& path, const fs::path& base) {
    try {
        const fs::path whole = Normalise(path), folder = Normalise(base);
        if (PathBeginsWith(whole, folder)) return whole.lexically_relative(folder).generic_string();
    } catch (const fs::filesystem_error&) {
    }
    return path.generic_string();
}

fs::path ConvertPortablePathToAbsPath(std::string_view portable_path, const fs::path& base) {
    fs::path path = Normalise(base / portable_path);
    std::string slashes(portable_path);
    std::ranges::replace(slashes, '\\', '/');
    std::error_code ignored;
    // It looks at the drive, which may give no answer, only where it has to.
    if (PLATFORM_WINDOWS || slashes == portable_path || fs::exists(path, ignored)) return path;
    return Normalise(base / slashes);
}

std::string ReplaceHome(const std::string& path) {
    const char* home = std::getenv("HOME");
    return home && (path == "~" || path.starts_with("~/")) ? home + path.substr(1) : path;
}

fs::path AppendPathUntilNoConflicts(const fs::path& path) {
    fs::path candidate = path;
    for (int number = 0; fs::exists(fs::symlink_status(candidate)); ++number) {
        candidate = path;
        candidate.replace_filename(fmt::format("{}_{}{}", path.stem().string(), number, path.extension().string()));
    }
    return candidate;
}

std::string SanitizeFilename(std::string_view name) {
    constexpr std::string_view forbidden = PLATFORM_WINDOWS ? LETTERS_REFUSED_BY_WINDOWS : "/";
    std::string safe(name);
    std::ranges::replace_if(safe, [&](char letter) { return forbidden.find(letter) != std::string_view::npos; }, '_');
    return safe;
}

bool PathsAreSame(const fs::path& first, const fs::path& second) {
    std::error_code error, missing;
    if (fs::equivalent(first, second, error)) return true;
    const fs::path path = fs::canonical(first, error), other_path = fs::canonical(second, missing);
    return !error && !missing && AreSpellingsOfOne(path, other_path);
}

bool PathIsSameOrInside(const fs::path& path, const fs::path& folder) {
    for (fs::path above = fs::weakly_canonical(fs::absolute(path));; above = above.parent_path()) {
        if (PathsAreSame(above, folder)) return true;
        if (!above.has_relative_path()) return false;
    }
}

bool PathBeginsWith(const fs::path& path, const fs::path& folder) {
    const fs::path whole = Simplify(path), start = Simplify(folder);
    return std::ranges::mismatch(start, whole).in1 == start.end();
}

void MakeSureDirectoryExists(const fs::path& folder) {
    fs::create_directories(folder);
}

void MakePrivateDirectory(const fs::path& folder) {
    if (mkdir(folder.c_str(), S_IRWXU) == 0) return;
    const std::error_code error(errno, std::generic_category());
    if (!fs::is_directory(folder)) throw fs::filesystem_error("Could not make a folder", folder, error);
}

void MakeFileWritable(const fs::path& path) {
    struct stat status;
    // A link has no permissions of its own, and those of its target are not ours to change.
    if (lstat(path.c_str(), &status) != 0 || S_ISLNK(status.st_mode)) return;
    mode_t wanted = status.st_mode | S_IRUSR | S_IWUSR | S_IRGRP | S_IROTH;
    if (wanted == status.st_mode || chmod(path.c_str(), wanted & 07777) == 0) return;
    Print(
        fmt::format("Wanted to add write permission to \"{}\", but had an error: {}", path.string(), strerror(errno)));
}

void MakeFilePrivate(const fs::path& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0 || (status.st_mode & 07777) == (S_IRUSR | S_IWUSR)) return;
    chmod(path.c_str(), S_IRUSR | S_IWUSR);
}

bool PathIsFree(const fs::path& path) {
    if (rename(path.c_str(), path.c_str()) == 0) return true;
    Print("Already in use/inaccessible: " + path.string());
    return false;
}

bool PathIsFreeToImport(const fs::path& path) {
    if (IsDatabaseFile(path)) return false;
#ifdef F_SETLEASE
    // Whoever opens the file to write during the lease would otherwise end this process.
    [[maybe_unused]] static const auto previous_handler = std::signal(SIGIO, SIG_IGN);
    // A read lease is refused with EAGAIN while anybody has the file open to write. Closing the file releases it.
    FileDescriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (file && (fcntl(file.get(), F_SETLEASE, F_RDLCK) == 0 || errno != EAGAIN)) return true;
    Print("Already in use/inaccessible: " + path.string());
    return false;
#else
    return PathIsFree(path);
#endif
}

std::vector<fs::path> FilterFreePaths(const std::vector<fs::path>& paths) {
    std::vector<fs::path> free_paths;
    for (const auto& path : paths) {
        CheckIfThreadShuttingDown();
        if (PathIsFreeToImport(path)) free_paths.push_back(path);
    }
    return free_paths;
}

}  // namespace tarvel

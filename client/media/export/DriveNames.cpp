#include "client/media/export/DriveNames.h"

#include <cerrno>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

#include "client/media/export/ExportPaths.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

// NTFS takes names here that Windows cannot open. Its usual driver runs as a program, as those of network drives do,
// but has a disk.
bool IsNTFS(const fs::path& folder) {
    constexpr int64_t NTFS = 0x5346544e, NTFS3 = 0x7366746e, PROGRAM = 0x65735546;
    struct statfs system;
    struct stat status;
    if (statfs(folder.c_str(), &system) != 0 || stat(folder.c_str(), &status) != 0) return false;
    return system.f_type == NTFS || system.f_type == NTFS3 || (system.f_type == PROGRAM && major(status.st_dev) != 0);
}

// Makes and deletes an empty file, since only that tells whether a drive allows the name. An existing one may stay.
bool CanHoldFile(const fs::path& path) {
    if (mknod(path.c_str(), S_IFREG | 0600, 0) != 0) return errno == EEXIST;
    fs::remove(path);
    return !IsNTFS(path.parent_path());
}

// Windows keeps these names for devices, with any extension.
bool IsDevice(std::string_view stem) {
    const std::string name = ToLower(stem);
    if (name == "con" || name == "prn" || name == "aux" || name == "nul") return true;
    return name.size() == 4 && (name.starts_with("com") || name.starts_with("lpt")) && isdigit(name.back());
}

}  // namespace

bool IgnoresCase(const fs::path& folder) {
    try {
        const TemporaryFile file = GetTempPath({}, folder);
        std::string name = file.path().filename();
        name.front() = 'T';
        return fs::exists(folder / name);
    } catch (const TarvelException&) {
        return false;  // nothing can be written there
    }
}

fs::path ReplaceRefusedLetters(const fs::path& path) {
    std::string name = path.filename();
    std::ranges::replace_if(name, [](char letter) { return HasText(LETTERS_REFUSED_BY_WINDOWS, {&letter, 1}); }, '_');
    const size_t stem_size = std::min(name.find('.'), name.size());
    if (IsDevice({name.data(), stem_size})) name[stem_size - 1] = '_';
    return path.parent_path() / name;
}

fs::path GetPathOnDrive(const fs::path& path) {
    const fs::path replacement = ReplaceRefusedLetters(path);
    return replacement == path || CanHoldFile(path) ? path : replacement;
}

fs::path TakePathOnDrive(fs::path path, const MediaResult& media, ExportPaths& paths) {
    for (;; path = paths.TakeFreePath(media)) {
        fs::path path_on_drive = GetPathOnDrive(path);
        if (path_on_drive == path || paths.Take(path_on_drive)) return path_on_drive;
    }
}

fs::path TakeFreePathOnDrive(const MediaResult& media, ExportPaths& paths) {
    return TakePathOnDrive(paths.TakeFreePath(media), media, paths);
}

}  // namespace tarvel::client

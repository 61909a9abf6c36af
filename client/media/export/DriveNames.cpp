#include "client/media/export/DriveNames.h"

#include <cerrno>
#include <sys/stat.h>

#include "client/media/export/ExportPaths.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

// Makes and deletes an empty file, since only that tells whether a drive allows the name.
bool CanHoldFile(const fs::path& path) {
    if (mknod(path.c_str(), S_IFREG | 0600, 0) != 0) return errno == EEXIST;
    fs::remove(path);
    return true;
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

#include "foundation/runtime/system/TemporaryFiles.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/text/Print.h"

namespace tarvel {

namespace fs = std::filesystem;

namespace {

constexpr int64_t RETRY_AFTER = 60;
constexpr int64_t FORGET_AFTER = 600;

struct LeftFile {
    int64_t failed_at;
    fs::path path;
};

Mutex left_files_lock;
std::vector<LeftFile> left_files GUARDED_BY(left_files_lock);

constexpr std::string_view NAME_TEMPLATE = "tarvelXXXXXX";

std::string MakeTemplate(const fs::path& folder, std::string_view suffix) {
    std::string name = (folder.empty() ? GetCurrentTempDir() : folder) / NAME_TEMPLATE;
    return name.append(suffix);
}

}  // namespace

TemporaryFile::TemporaryFile(fs::path path, FileDescriptor handle)
    : path_(std::move(path)), handle_(std::move(handle)) {}

TemporaryFile::TemporaryFile(TemporaryFile&& other) noexcept
    : path_(std::exchange(other.path_, {})), handle_(std::move(other.handle_)) {}

TemporaryFile& TemporaryFile::operator=(TemporaryFile&& other) noexcept {
    std::swap(path_, other.path_);
    std::swap(handle_, other.handle_);
    return *this;
}

TemporaryFile::~TemporaryFile() {
    if (path_.empty()) return;
    if (!handle_.Close()) Print("Could not close the temporary file " + path_.string());
    std::error_code error;
    fs::remove(path_, error);
    if (!error) return;
    Lock lock(left_files_lock);
    left_files.push_back({GetNow(), path_});
}

void TemporaryFile::MoveTo(const fs::path& destination) {
    fs::rename(path_, destination);
    path_.clear();
}

TemporaryDirectory::TemporaryDirectory(fs::path path) : path_(std::move(path)) {}

TemporaryDirectory::TemporaryDirectory(TemporaryDirectory&& other) noexcept : path_(std::exchange(other.path_, {})) {}

TemporaryDirectory& TemporaryDirectory::operator=(TemporaryDirectory&& other) noexcept {
    std::swap(path_, other.path_);
    return *this;
}

TemporaryDirectory::~TemporaryDirectory() {
    if (path_.empty()) return;
    std::error_code error;
    fs::remove_all(path_, error);
    if (error) Print(fmt::format("Could not delete the temporary folder {}: {}", path_.string(), error.message()));
}

TemporaryFile GetTempPath(std::string_view suffix, const fs::path& folder) {
    std::string name = MakeTemplate(folder, suffix);
    FileDescriptor handle(mkostemps(name.data(), static_cast<int>(suffix.size()), O_CLOEXEC));
    if (!handle) throw TarvelException(fmt::format("Could not make the temporary file {}: {}", name, strerror(errno)));
    return TemporaryFile(name, std::move(handle));
}

TemporaryDirectory GetTempDir(const fs::path& folder) {
    std::string name = MakeTemplate(folder, {});
    if (!mkdtemp(name.data())) {
        throw TarvelException(fmt::format("Could not make the temporary folder {}: {}", name, strerror(errno)));
    }
    return TemporaryDirectory(name);
}

bool IsTemporaryName(const fs::path& path) {
    const std::string name = path.stem();
    return name.size() == NAME_TEMPLATE.size() && name.starts_with("tarvel") &&
           std::ranges::all_of(name, [](char letter) { return isalnum(static_cast<unsigned char>(letter)); });
}

fs::path GetCurrentTempDir() {
    const char* folder = getenv("TMPDIR");
    return folder && *folder ? folder : "/tmp";
}

void SetEnvTempDir(const fs::path& folder) {
    std::string start = fmt::format("The given temp directory, \"{}\", does not ", folder.string());
    if (!fs::exists(folder)) throw DirectoryMissingException(start + "exist!");
    if (!fs::is_directory(folder)) throw DirectoryMissingException(start + "seem to be a directory!");
    if (!DirectoryIsWritable(folder)) throw DirectoryMissingException(start + "seem to be writable-to!");

    std::string path = fs::absolute(folder);  // children may start elsewhere
    setenv("TMPDIR", path.c_str(), 1);
    for (auto name : {"TEMP", "TMP", "SQLITE_TMPDIR"}) {
        if (getenv(name)) setenv(name, path.c_str(), 1);
    }
}

bool DirectoryIsWritable(const fs::path& folder) {
    try {
        GetTempPath({}, folder);
        return true;
    } catch (const TarvelException&) {
        return false;
    }
}

void CleanUpOldTempPaths() {
    Lock lock(left_files_lock);
    int64_t now = GetNow();
    std::erase_if(left_files, [now](const LeftFile& file) {
        if (now < file.failed_at + RETRY_AFTER) return false;
        std::error_code error;
        fs::remove(file.path, error);
        return !error || now > file.failed_at + FORGET_AFTER;
    });
}

}  // namespace tarvel

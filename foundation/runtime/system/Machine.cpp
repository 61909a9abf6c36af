#include "foundation/runtime/system/Machine.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <linux/magic.h>
#include <sstream>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel {

namespace fs = std::filesystem;

namespace {

std::string ReadSystemFile(const char* path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

std::vector<std::string> SplitWords(std::string_view line) {
    std::istringstream stream{std::string(line)};
    return {std::istream_iterator<std::string>(stream), {}};
}

// Blanks and the like stand as octal numbers in the mount table.
std::string DecodeMountPoint(std::string_view text) {
    std::string point;
    for (size_t at = 0; at < text.size(); ++at) {
        int code = 0;
        if (text[at] == '\\' && at + 3 < text.size() &&
            std::from_chars(&text[at + 1], &text[at + 1] + 3, code, 8).ptr == &text[at + 1] + 3) {
            point += static_cast<char>(code);
            at += 3;
        } else {
            point += text[at];
        }
    }
    return point;
}

}  // namespace

std::string GetMachineName() {
    char name[256] = {};
    return gethostname(name, sizeof name - 1) == 0 ? name : "";
}

uint64_t GetFreeSpace(const fs::path& path) {
    fs::path existing = fs::absolute(path);
    std::error_code ignored;
    while (!fs::exists(existing, ignored) && existing.has_relative_path()) existing = existing.parent_path();
    struct statvfs disk;
    if (statvfs(existing.c_str(), &disk) != 0) {
        throw TarvelException(fmt::format("Could not learn the free space of {}: {}", path.string(), strerror(errno)));
    }
    return uint64_t{disk.f_bavail} * disk.f_frsize;
}

std::optional<std::string> GetDevice(const fs::path& path) {
    std::error_code error;
    fs::path real = fs::weakly_canonical(fs::absolute(path), error);
    if (error) return std::nullopt;
    return FindDevice(real, ReadSystemFile("/proc/self/mountinfo"));
}

std::optional<std::string> FindDevice(const fs::path& path, std::string_view mount_table) {
    std::optional<std::string> device;
    size_t longest = 0;
    for (auto line : std::views::split(mount_table, '\n')) {
        // Mount number, parent's number, device number, root within the disk, mount point, ...
        auto words = SplitWords({line.begin(), line.end()});
        if (words.size() < 5) continue;
        std::string point = DecodeMountPoint(words[4]);
        if (point.size() < longest || !PathBeginsWith(path, point)) continue;
        longest = point.size();  // the last of several mounts on one place hides the others
        device = words[2];
    }
    return device;
}

bool IsNetworkDrive(const fs::path& path) {
    struct statfs drive;
    if (statfs(path.c_str(), &drive) != 0) return false;
    switch (static_cast<uint32_t>(drive.f_type)) {
        case NFS_SUPER_MAGIC:
        case SMB_SUPER_MAGIC:
        case CIFS_SUPER_MAGIC:
        case SMB2_SUPER_MAGIC:
        case CEPH_SUPER_MAGIC:
        case AFS_SUPER_MAGIC:
        case V9FS_MAGIC:
            return true;
        case FUSE_SUPER_MAGIC: {
            // As sshfs. A disk or stick that is mounted this way has a device of its own.
            struct stat status;
            return stat(path.c_str(), &status) == 0 && major(status.st_dev) == 0;
        }
        default:
            return false;
    }
}

std::optional<uint64_t> GetAvailableMemory() {
    std::ifstream memory("/proc/meminfo");
    std::string name, rest;
    uint64_t kilobytes = 0;
    while (memory >> name >> kilobytes) {
        if (name == "MemAvailable:") return kilobytes * 1024;
        std::getline(memory, rest);
    }
    return std::nullopt;
}

std::vector<double> ProcessorUsage::Sample() {
    return Sample(ReadSystemFile("/proc/stat"));
}

std::vector<double> ProcessorUsage::Sample(std::string_view statistics) {
    std::vector<Times> times;
    for (auto line : std::views::split(statistics, '\n')) {
        // Name, then ticks: user, nice, system, idle, waiting for disks, interrupts, soft interrupts, stolen, ...
        auto words = SplitWords({line.begin(), line.end()});
        if (words.size() < 9 || !words[0].starts_with("cpu") || words[0] == "cpu") continue;
        Times processor;
        for (size_t at = 1; at <= 8; ++at) {
            uint64_t ticks = std::strtoull(words[at].c_str(), nullptr, 10);
            processor.all += ticks;
            if (at != 4 && at != 5) processor.busy += ticks;
        }
        times.push_back(processor);
    }
    if (last_.size() != times.size()) last_.assign(times.size(), {});

    std::vector<double> usage;
    for (size_t at = 0; at < times.size(); ++at) {
        // The kernel's counters may step back a little.
        double all = static_cast<double>(times[at].all) - static_cast<double>(last_[at].all);
        double busy = static_cast<double>(times[at].busy) - static_cast<double>(last_[at].busy);
        usage.push_back(all > 0 ? std::clamp(100 * busy / all, 0.0, 100.0) : 0);
    }
    last_ = std::move(times);
    return usage;
}

}  // namespace tarvel

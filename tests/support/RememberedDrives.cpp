#include "tests/support/RememberedDrives.h"

#include <atomic>
#include <fcntl.h>
#include <sys/statvfs.h>

#include "foundation/runtime/system/FileDescriptor.h"

namespace {
std::atomic<bool> are_cut_off = false;
}

// In place of the system's.
extern "C" int statvfs(const char* path, struct statvfs* disk) noexcept {
    const tarvel::FileDescriptor file(open(are_cut_off ? "" : path, O_PATH | O_CLOEXEC));
    if (!file && !are_cut_off) return -1;
    return fstatvfs(file.get(), disk);
}

namespace tarvel::test {

RememberedDrives::RememberedDrives() {
    are_cut_off = true;
}

RememberedDrives::~RememberedDrives() {
    are_cut_off = false;
}

}  // namespace tarvel::test

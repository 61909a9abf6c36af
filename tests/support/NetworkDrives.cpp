#include "tests/support/NetworkDrives.h"

#include <atomic>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>

#include "foundation/runtime/system/FileDescriptor.h"

namespace {
std::atomic<bool> are_of_network = false;
}

// In place of the system's.
extern "C" int statfs(const char* path, struct statfs* drive) noexcept {
    const tarvel::FileDescriptor file(open(path, O_PATH | O_CLOEXEC));
    const int result = fstatfs(file.get(), drive);
    if (are_of_network) drive->f_type = NFS_SUPER_MAGIC;
    return result;
}

namespace tarvel::test {

NetworkDrives::NetworkDrives() {
    are_of_network = true;
}

NetworkDrives::~NetworkDrives() {
    are_of_network = false;
}

}  // namespace tarvel::test

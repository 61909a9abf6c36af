#include "tests/support/SilentDrive.h"

#include <fcntl.h>
#include <string>
#include <sys/mount.h>

#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel::test {

SilentDrive::SilentDrive(const std::filesystem::path& folder) {
    constexpr double SECONDS = 60;  // after which a test that waits for it fails instead of hanging
    FileDescriptor server(open("/dev/fuse", O_RDWR | O_CLOEXEC));
    const std::string options = "fd=" + std::to_string(server.get()) + ",rootmode=40000,user_id=0,group_id=0";
    if (!server || mount("silent", folder.c_str(), "fuse", 0, options.c_str()) != 0) return;
    thread_ = std::thread([this, folder, server = std::move(server)]() mutable {
        end_.Wait(SECONDS);
        umount2(folder.c_str(), MNT_DETACH);
        server.Close();  // ends the waits of all who are there
    });
}

SilentDrive::~SilentDrive() {
    end_.Set();
    if (thread_.joinable()) thread_.join();
}

}  // namespace tarvel::test

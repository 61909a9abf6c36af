#include "tests/support/TestProcess.h"

#include <cstdlib>
#include <sched.h>
#include <sys/mount.h>

namespace tarvel::test {

void SetUpProcess() {
    setenv("LC_ALL", "C.UTF-8", 1);
    setenv("XDG_STATE_HOME", "/dev/null", 1);  // what the program notes for its user there is not for tests
    // Only root may do so, and only root may mount.
    if (unshare(CLONE_NEWNS) == 0) mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
}

}  // namespace tarvel::test

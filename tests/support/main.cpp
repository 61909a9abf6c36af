// The main function of every test program.

#include <cstdlib>

#include <gmock/gmock.h>

#include "tests/support/SanitizerOptions.h"

// Weak: the linker may take this object for a shared template instance, also into a benchmark with its own main.
[[gnu::weak]] int main(int argc, char** argv) {
    // Numbers, dates and what other programs print are the same on every developer's machine.
    setenv("LC_ALL", "C.UTF-8", 1);
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}

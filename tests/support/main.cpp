// The main function of every test program.

#include <gmock/gmock.h>

#include "tests/support/SanitizerOptions.h"
#include "tests/support/TestProcess.h"

// Weak: the linker may take this object for a shared template instance, also into a benchmark with its own main.
[[gnu::weak]] int main(int argc, char** argv) {
    tarvel::test::SetUpProcess();
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}

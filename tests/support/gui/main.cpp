// The main function of every test program for windows.

#include <gmock/gmock.h>

// GTK is not built with the thread sanitizer, which then takes its locks for races. It also leaves threads behind,
// beside which the sanitizer would end the processes that tests fork for their servers.
#define TARVEL_MORE_TSAN_OPTIONS ":ignore_noninstrumented_modules=1:die_after_fork=0"
#include "tests/support/SanitizerOptions.h"
#include "tests/support/TestProcess.h"
#include "tests/support/gui/Toolkit.h"

// The sanitizer's run time asks for this name.
extern "C" __attribute__((used)) const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\n"
           "leak:^g_malloc$\n";  // the toolkit loses a few short strings; our code allocates nothing this way
}

int main(int argc, char** argv) {
    tarvel::test::SetUpProcess();
    testing::InitGoogleMock(&argc, argv);
    const int result = RUN_ALL_TESTS();
    tarvel::test::StopToolkit();
    return result;
}

// The main function of every test program for windows.

#include <cstdlib>

#include <gmock/gmock.h>

// GTK is not built with the thread sanitizer, which then takes its locks for races.
#define TARVEL_MORE_TSAN_OPTIONS ":ignore_noninstrumented_modules=1"
#include "tests/support/SanitizerOptions.h"
#include "tests/support/gui/Toolkit.h"

extern "C" __attribute__((used)) const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\n"
           "leak:^g_malloc$\n";  // the toolkit loses a few short strings; our code allocates nothing this way
}

int main(int argc, char** argv) {
    setenv("LC_ALL", "C.UTF-8", 1);
    testing::InitGoogleMock(&argc, argv);
    if (!GTEST_FLAG_GET(list_tests)) tarvel::test::StartToolkit();
    const int result = RUN_ALL_TESTS();
    tarvel::test::StopToolkit();
    return result;
}

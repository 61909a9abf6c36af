#pragma once

// What the sanitizers are told in every test program. To be included by its main file alone.

#ifndef TARVEL_MORE_TSAN_OPTIONS
#define TARVEL_MORE_TSAN_OPTIONS ""
#endif

// Called by the sanitizers' run time before main.
extern "C" {

__attribute__((used)) const char* __asan_default_options() {
    return "detect_stack_use_after_return=1:strict_string_checks=1:check_initialization_order=1";
}

__attribute__((used)) const char* __ubsan_default_options() {
    return "print_stacktrace=1";
}

__attribute__((used)) const char* __tsan_default_options() {
    return "second_deadlock_stack=1" TARVEL_MORE_TSAN_OPTIONS;
}

// What the sanitizer takes for faults in libraries that are not built with it: the counts of references to an exception
// and to its text, and the order in which image formats are registered.
__attribute__((used)) const char* __tsan_default_suppressions() {
    return "race:std::__exception_ptr::exception_ptr::_M_release\n"
           "race:std::__future_base::_Result<void>::_M_destroy\n"
           "race:std::runtime_error::~runtime_error\n"
           "race:libtbb.so\n"
           "deadlock:libgdal.so\n";
}

}  // extern "C"

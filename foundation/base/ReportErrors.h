#pragma once

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"

namespace tarvel {

// Runs the work and returns whether it succeeded. A ShutdownException passes through; any other error goes to
// `report`, which is called inside the catch block.
template <class Work, class Report>
bool ReportErrors(Work&& work, Report&& report) {
    try {
        work();
        return true;
    } catch (const ShutdownException&) {
        throw;
    } catch (...) {
        report();
        return false;
    }
}

// The same, showing the error to the user.
template <class Work>
bool ReportErrors(Work&& work) {
    return ReportErrors(work, [] { ShowException(); });
}

// The same, writing the error to the log only.
template <class Work>
bool LogErrors(Work&& work) {
    return ReportErrors(work, [] { PrintException(); });
}

}  // namespace tarvel

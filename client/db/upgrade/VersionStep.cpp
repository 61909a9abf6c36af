#include "client/db/upgrade/VersionStep.h"

#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

void VersionStep::Guard(const std::string& failure_note, const std::function<void()>& work) const {
    db.Execute("SAVEPOINT guarded;");
    ReportErrors(work, [&] {
        // SQLite undoes the whole transaction when the disk is full or the program ends. Then the step has failed.
        if (!db.IsInTransaction()) throw;
        PrintException();
        db.Execute("ROLLBACK TO guarded;");
        if (!failure_note.empty()) initial_messages.push_back(failure_note);
    });
    db.Execute("RELEASE guarded;");
}

}  // namespace tarvel::client

#include "client/media/migration/MigrationQueue.h"

#include "client/core/jobs/JobKey.h"
#include "client/media/migration/MigrationJob.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

void MigrationQueue::Add(const MigrationJob& job) {
    const JobKeyPtr popup = job.Show("waiting for the migration before it");
    queue_.Add([this, job, popup, num_unfinished = num_unfinished_.load()] {
        if (num_unfinished != num_unfinished_ && !popup->IsCancelled()) {
            popup->SetVariable(popup_text_1,
                               "This was not started, as a migration before it did not finish. If you still want it, "
                               "set it up again.");
            return popup->Finish();  // the text stays until the user has read it
        }
        bool has_moved_all = false;
        ReportErrors([&] { has_moved_all = job.Run(*popup); });
        if (!has_moved_all) ++num_unfinished_;
    });
}

}  // namespace tarvel::client

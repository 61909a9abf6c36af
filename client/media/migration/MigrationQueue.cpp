#include "client/media/migration/MigrationQueue.h"

#include <algorithm>

#include "client/core/jobs/JobKey.h"
#include "client/media/migration/MigrationJob.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

void MigrationQueue::Add(const MigrationJob& job) {
    // Whoever adds one after cancelling another does not rely on that, though its worker may still have to notice.
    std::erase_if(unfinished_, [](const auto& before) { return before->popup->IsDone(); });
    const auto migration = std::make_shared<Migration>(job.Show("waiting for the migration before it"));
    queue_.Add([job, migration, needed = unfinished_] {
        JobKey& popup = *migration->popup;
        const bool may_start = std::ranges::all_of(needed, [](const auto& before) { return before->has_moved_all; });
        if (!may_start && !popup.IsCancelled()) {
            popup.SetVariable(popup_text_1,
                              "This was not started, as a migration before it did not finish. If you still want it, "
                              "set it up again.");
            return popup.Finish();  // the text stays until the user has read it
        }
        ReportErrors([&] { migration->has_moved_all = job.Run(popup); });
    });
    unfinished_.push_back(migration);
}

}  // namespace tarvel::client

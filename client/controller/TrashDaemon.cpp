#include "client/controller/TrashDaemon.h"

#include "client/core/ClientConstants.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

void MaintainTrash(TarvelDB& db, const LegacyOptionsSnapshot& options, const std::function<void()>& wait_until_free) {
    // Returns whether there were any.
    auto delete_oldest = [&](std::optional<int64_t> minimum_age) {
        CheckIfThreadShuttingDown();
        std::vector<Hash> hashes = db.Read(action::trash_hashes, 10, minimum_age);
        if (hashes.empty()) return false;
        wait_until_free();
        ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes(hashes.begin(), hashes.end()));
        WriteContentUpdatesSynchronous(db, {{TRASH_SERVICE_KEY, {update}}});
        SleepUnlessShuttingDown(2);
        return true;
    };

    auto limits = options.Load();
    if (limits->trash_max_size) {
        int64_t max_size = *limits->trash_max_size << 20;
        while (db.Read(action::service_info, TRASH_SERVICE_KEY)[SERVICE_INFO_TOTAL_SIZE] > max_size &&
               delete_oldest({})) {
        }
    }
    if (limits->trash_max_age) {
        while (delete_oldest(*limits->trash_max_age * 3600)) {
        }
    }
}

}  // namespace tarvel::client

#include "client/controller/TrashDaemon.h"

#include "client/core/ClientConstants.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

void MaintainTrash(TarvelDB& db, const LegacyOptionsSnapshot& options, const std::function<void()>& wait_until_free) {
    // The oldest files that are to go. The limits are read each time, as the user may widen them when files vanish.
    auto find_next = [&]() -> std::vector<Hash> {
        const auto limits = options.Load();
        if (limits->trash_max_size &&
            db.Read(action::service_info, TRASH_SERVICE_KEY)[SERVICE_INFO_TOTAL_SIZE] > *limits->trash_max_size << 20) {
            return db.Read(action::trash_hashes, 10, {});
        }
        if (limits->trash_max_age) return db.Read(action::trash_hashes, 10, *limits->trash_max_age * 3600);
        return {};
    };
    while (!find_next().empty()) {
        CheckIfThreadShuttingDown();
        wait_until_free();
        const std::vector<Hash> hashes = find_next();
        if (hashes.empty()) return;
        ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes(hashes.begin(), hashes.end()));
        WriteContentUpdatesSynchronous(db, {{TRASH_SERVICE_KEY, {update}}});
        SleepUnlessShuttingDown(2);
    }
}

}  // namespace tarvel::client

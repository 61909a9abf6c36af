#include "client/media/results/FileViewingStatsManager.h"

#include <algorithm>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/options/ClientOptions.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

ContentUpdate MakeUpdate(const ViewingStatsRow& row) {
    return {CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADD, row};
}

}  // namespace

void FileViewingStatsManager::FinishViewing(ViewType view_type, const Hash& hash, int64_t seconds) {
    if (!options_.GetBoolean("file_viewing_statistics_active")) return;
    if (view_type == ViewType::MEDIA_DUPLICATES_FILTER &&
        !options_.GetBoolean("file_viewing_statistics_active_on_dupe_filter")) {
        return;
    }

    bool preview = view_type == ViewType::PREVIEW;
    auto [min_time, max_time] = preview
                                    ? std::pair(options_.GetNoneableInteger("file_viewing_statistics_preview_min_time"),
                                                options_.GetNoneableInteger("file_viewing_statistics_preview_max_time"))
                                    : std::pair(options_.GetNoneableInteger("file_viewing_statistics_media_min_time"),
                                                options_.GetNoneableInteger("file_viewing_statistics_media_max_time"));
    if (max_time) seconds = std::min(seconds, *max_time);
    if (min_time && seconds < *min_time) return;

    ViewingStatsRow row{.hash = hash};
    (preview ? row.preview_views : row.media_views) = 1;
    (preview ? row.preview_viewtime : row.media_viewtime) = static_cast<double>(seconds);
    AddPending(row);
    auto updates = std::make_shared<const ServiceKeysToContentUpdates>(
        ServiceKeysToContentUpdates{{COMBINED_LOCAL_FILE_SERVICE_KEY, {MakeUpdate(row)}}});
    publisher_.pub(topic::content_updates_data, updates);
    publisher_.pub(topic::content_updates_gui, updates);
}

void FileViewingStatsManager::Flush() {
    std::map<Hash, ViewingStatsRow> pending;
    {
        Lock lock(lock_);
        pending.swap(pending_);
    }
    if (pending.empty()) return;
    ServiceKeysToContentUpdates updates;
    for (const auto& [hash, row] : pending) updates[COMBINED_LOCAL_FILE_SERVICE_KEY].push_back(MakeUpdate(row));
    try {
        db_.WriteSynchronous(action::content_updates,
                             std::make_shared<const ServiceKeysToContentUpdates>(std::move(updates)),
                             false);  // published already
    } catch (...) {
        for (const auto& [hash, row] : pending) AddPending(row);
        throw;
    }
}

void FileViewingStatsManager::AddPending(const ViewingStatsRow& row) {
    Lock lock(lock_);
    ViewingStatsRow& pending = pending_.try_emplace(row.hash, ViewingStatsRow{.hash = row.hash}).first->second;
    pending.preview_views += row.preview_views;
    pending.preview_viewtime += row.preview_viewtime;
    pending.media_views += row.media_views;
    pending.media_viewtime += row.media_viewtime;
}

}  // namespace tarvel::client

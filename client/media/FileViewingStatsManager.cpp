#include "client/media/FileViewingStatsManager.h"

#include <algorithm>

#include "client/core/ClientConstants.h"
#include "client/core/ClientOptions.h"
#include "client/core/Topics.h"
#include "client/media/FileActions.h"
#include "foundation/runtime/Publisher.h"
#include "foundation/runtime/TarvelDB.h"

namespace tarvel::client {

namespace {

ContentUpdate MakeUpdate(const ViewingStatsRow& row) {
    return {CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADD, row};
}

}  // namespace

void FileViewingStatsManager::ApplyOptions(const ClientOptions& options) {
    Settings settings{
        .active = options.GetBoolean("file_viewing_statistics_active"),
        .active_on_duplicates_filter = options.GetBoolean("file_viewing_statistics_active_on_dupe_filter"),
        .preview = {options.GetNoneableInteger("file_viewing_statistics_preview_min_time"),
                    options.GetNoneableInteger("file_viewing_statistics_preview_max_time")},
        .media = {options.GetNoneableInteger("file_viewing_statistics_media_min_time"),
                  options.GetNoneableInteger("file_viewing_statistics_media_max_time")},
    };
    Lock lock(lock_);
    settings_ = settings;
}

void FileViewingStatsManager::FinishViewing(ViewType view_type, const Hash& hash, int64_t seconds) {
    ViewingStatsRow row{.hash = hash};
    {
        Lock lock(lock_);
        if (!settings_.active) return;
        if (view_type == ViewType::MEDIA_DUPLICATES_FILTER && !settings_.active_on_duplicates_filter) return;

        bool preview = view_type == ViewType::PREVIEW;
        const Limits& limits = preview ? settings_.preview : settings_.media;
        if (limits.max_time) seconds = std::min(seconds, *limits.max_time);
        if (limits.min_time && seconds < *limits.min_time) return;
        (preview ? row.preview_views : row.media_views) = 1;
        (preview ? row.preview_viewtime : row.media_viewtime) = static_cast<double>(seconds);

        ViewingStatsRow& pending = pending_.try_emplace(hash, ViewingStatsRow{.hash = hash}).first->second;
        pending.preview_views += row.preview_views;
        pending.preview_viewtime += row.preview_viewtime;
        pending.media_views += row.media_views;
        pending.media_viewtime += row.media_viewtime;
    }
    auto updates = std::make_shared<const ServiceKeysToContentUpdates>(
        ServiceKeysToContentUpdates{{COMBINED_LOCAL_FILE_SERVICE_KEY, {MakeUpdate(row)}}});
    publisher_.pub(content_updates_data, updates);
    publisher_.pub(content_updates_gui, updates);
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
    db_.Write(content_updates, std::make_shared<const ServiceKeysToContentUpdates>(std::move(updates)),
              false);  // published already
}

}  // namespace tarvel::client

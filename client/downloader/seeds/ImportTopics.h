#pragma once

#include <memory>
#include <string>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"

namespace tarvel::client {

class FileSeed;
class GallerySeed;
using FileSeedPtr = std::shared_ptr<FileSeed>;
using FileSeeds = std::vector<FileSeedPtr>;
using GallerySeedPtr = std::shared_ptr<GallerySeed>;
using GallerySeeds = std::vector<GallerySeedPtr>;

namespace topic {

// These seeds were added, changed, moved or removed. Subscribers compare the queue's key first.
inline constexpr Topic<Bytes, FileSeeds> file_seed_cache_file_seeds_updated{"file_seed_cache_file_seeds_updated"};
inline constexpr Topic<Bytes, GallerySeeds> gallery_seed_log_gallery_seeds_updated{
    "gallery_seed_log_gallery_seeds_updated"};

// Shows the files in the page with that name, which is opened if there is none.
inline constexpr Topic<std::vector<Hash>, std::string> imported_files_to_page{"imported_files_to_page"};

// The daemon looks for work now: the user has edited its objects, or resumed it.
inline constexpr Topic<> notify_new_import_folders{"notify_new_import_folders"};
inline constexpr Topic<> notify_restart_import_folders_daemon{"notify_restart_import_folders_daemon"};
inline constexpr Topic<> notify_new_subscriptions{"notify_new_subscriptions"};
inline constexpr Topic<> notify_restart_subs_sync_daemon{"notify_restart_subs_sync_daemon"};

}  // namespace topic
}  // namespace tarvel::client

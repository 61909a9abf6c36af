#pragma once

#include <memory>
#include <set>
#include <string>

#include "foundation/base/Actions.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

class Service;

// What the client knows about files, tags and services has changed. The "data" topics bring the shared records up to
// date; the "gui" topics follow, so that a view always finds them changed.
using ContentUpdatesPtr = std::shared_ptr<const ServiceKeysToContentUpdates>;
using ServiceUpdatesPtr = std::shared_ptr<const ServiceKeysToServiceUpdates>;

namespace topic {

inline constexpr Topic<ContentUpdatesPtr> content_updates_data{"content_updates_data"};
inline constexpr Topic<ContentUpdatesPtr> content_updates_gui{"content_updates_gui"};
inline constexpr Topic<ServiceUpdatesPtr> service_updates_data{"service_updates_data"};
inline constexpr Topic<ServiceUpdatesPtr> service_updates_gui{"service_updates_gui"};

// These topics tell views and caches to read the data again.
inline constexpr Topic<> notify_new_services_data{"notify_new_services_data"};
inline constexpr Topic<> notify_new_services_gui{"notify_new_services_gui"};
inline constexpr Topic<> notify_unknown_accounts{"notify_unknown_accounts"};
inline constexpr Topic<> notify_new_pending{"notify_new_pending"};
inline constexpr Topic<> notify_new_downloads{"notify_new_downloads"};  // files wanted from a file repository
inline constexpr Topic<> notify_new_siblings_data{"notify_new_siblings_data"};
inline constexpr Topic<> notify_new_siblings_gui{"notify_new_siblings_gui"};
inline constexpr Topic<> notify_new_parents{"notify_new_parents"};
inline constexpr Topic<> notify_new_tag_censorship{"notify_new_tag_censorship"};
inline constexpr Topic<> notify_edited_tag_rules{"notify_edited_tag_rules"};  // by the user, so they hold at once
inline constexpr Topic<> notify_new_force_refresh_tags_data{"notify_new_force_refresh_tags_data"};  // of all files
inline constexpr Topic<> notify_new_force_refresh_tags_gui{"notify_new_force_refresh_tags_gui"};
inline constexpr Topic<> notify_new_options{"notify_new_options"};
inline constexpr Topic<std::shared_ptr<const std::set<Hash>>> new_file_info{"new_file_info"};  // what the files are
inline constexpr Topic<> clear_all_thumbnails{"clear_all_thumbnails"};
inline constexpr Topic<> refresh_local_booru_shares{"refresh_local_booru_shares"};
inline constexpr Topic<> set_status_bar_dirty{"set_status_bar_dirty"};
inline constexpr Topic<> delete_old_closed_pages{"delete_old_closed_pages"};
inline constexpr Topic<> notify_page_unclosed{"notify_page_unclosed"};  // its importer goes on

// Services as objects.
inline constexpr Topic<std::shared_ptr<Service>> service_updated{"service_updated"};  // settings or state of one
inline constexpr Topic<> important_dirt_to_clean{"important_dirt_to_clean"};          // save dirty services now
inline constexpr Topic<> notify_new_permissions{"notify_new_permissions"};            // of an account on a service

// The user's edits.
inline constexpr Topic<> undo{"undo"};
inline constexpr Topic<> redo{"redo"};
inline constexpr Topic<> notify_new_undo{"notify_new_undo"};  // what can be undone has changed

// What the window shows while the client boots and ends.
inline constexpr Topic<std::string> splash_set_title_text{"splash_set_title_text"};
inline constexpr Topic<std::string> splash_set_status_text{"splash_set_status_text"};
inline constexpr Topic<std::string> splash_set_status_subtext{"splash_set_status_subtext"};

}  // namespace topic
}  // namespace tarvel::client

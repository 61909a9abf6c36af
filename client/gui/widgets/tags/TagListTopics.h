#pragma once

#include "client/media/search/Predicate.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"

// The topics of tag lists and autocompletes. Subscribers ignore every page key but their own.

namespace tarvel::client {

// What entering a predicate may do to a search.
enum class EnterMode { TOGGLE, ADD_ONLY, REMOVE_ONLY };

namespace topic {

// ---- the first argument is a page key

inline constexpr Topic<Bytes, Predicates, EnterMode> enter_predicates{"enter_predicates"};
inline constexpr Topic<Bytes, ServiceKey> change_file_service{"change_file_service"};
inline constexpr Topic<Bytes, ServiceKey> change_tag_service{"change_tag_service"};
inline constexpr Topic<Bytes, bool> notify_include_current{"notify_include_current"};
inline constexpr Topic<Bytes, bool> notify_include_pending{"notify_include_pending"};
inline constexpr Topic<Bytes, bool> notify_search_immediately{"notify_search_immediately"};
inline constexpr Topic<Bytes> synchronised_wait_switch{"synchronised_wait_switch"};

// ---- others

inline constexpr Topic<> notify_new_favourite_tags{"notify_new_favourite_tags"};
inline constexpr Topic<> main_gui_move_event{"main_gui_move_event"};
inline constexpr Topic<> notify_page_change{"notify_page_change"};

}  // namespace topic
}  // namespace tarvel::client

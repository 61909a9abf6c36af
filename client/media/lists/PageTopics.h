#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/media/search/Predicate.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"

// The topics through which the parts of a page talk to each other. The first argument is the page key, and subscribers
// ignore every key but their own. Topics that carry Media are published on the GUI thread only.

namespace tarvel::client {

class Media;
class MediaResult;

// The arguments of topic::new_page_query.
struct PageQuery {
    ServiceKey file_service_key;
    std::vector<Hash> initial_hashes = {};
    Predicates initial_predicates = {};
    std::optional<std::string> page_name = {};
    bool do_sort = false;
};

enum class TagMatch { AND, OR };

namespace topic {

// ---- to the media panel

inline constexpr Topic<Bytes, std::vector<std::shared_ptr<MediaResult>>> add_media_results{"add_media_results"};
inline constexpr Topic<Bytes, std::vector<Hash>> remove_media{"remove_media"};
inline constexpr Topic<Bytes, std::shared_ptr<Media>> set_focus{"set_focus"};  // null clears the focus
// std::nullopt keeps the current setting.
inline constexpr Topic<Bytes, std::optional<MediaCollect>> collect_media{"collect_media"};
inline constexpr Topic<Bytes, std::optional<MediaSort>> sort_media{"sort_media"};
inline constexpr Topic<Bytes, TagMatch, std::set<std::string>> select_files_with_tags{"select_files_with_tags"};
// The number of results that a running search has loaded, and its total.
inline constexpr Topic<Bytes, int64_t, int64_t> set_num_query_results{"set_num_query_results"};

// ---- from the media panel

// The media whose tags are to be listed, and whether their tags must be counted again.
inline constexpr Topic<Bytes, std::vector<std::shared_ptr<Media>>, bool> new_tags_selection{"new_tags_selection"};
inline constexpr Topic<Bytes, std::vector<std::shared_ptr<Media>>> increment_tags_selection{"increment_tags_selection"};
inline constexpr Topic<Bytes, std::string> new_page_status{"new_page_status"};
inline constexpr Topic<Bytes, std::shared_ptr<Media>> preview_changed{"preview_changed"};  // a single file, or null
inline constexpr Topic<Bytes> refresh_page_name{"refresh_page_name"};
inline constexpr Topic<Bytes> do_page_sort{"do_page_sort"};  // asks the sort control to publish sort_media
inline constexpr Topic<Bytes> refresh_query{"refresh_query"};
inline constexpr Topic<Bytes> media_focus_went_to_external_program{"media_focus_went_to_external_program"};

// ---- without a page key

inline constexpr Topic<PageQuery> new_page_query{"new_page_query"};
inline constexpr Topic<> notify_new_colourset{"notify_new_colourset"};

}  // namespace topic
}  // namespace tarvel::client

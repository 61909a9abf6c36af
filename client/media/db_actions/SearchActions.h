#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/core/Ids.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"

// What the database finds.

namespace tarvel::client {

class FileSearchContext;
class JobKey;
class MediaSort;
class Predicate;
using FileSearchContextPtr = std::shared_ptr<const FileSearchContext>;
using JobKeyPtr = std::shared_ptr<JobKey>;

struct FileQuery {
    FileSearchContextPtr context;
    JobKeyPtr job_key;                                  // cancelled: an empty result
    std::optional<std::vector<HashId>> query_hash_ids;  // search among these only
    bool apply_implicit_limit = true;
    std::shared_ptr<const MediaSort> sort_by;  // which files a limit keeps
    bool is_users = true;                      // a sign that the user is there; false for background work
};

struct AutocompleteQuery {
    ServiceKey tag_service_key = COMBINED_TAG_SERVICE_KEY;
    ServiceKey file_service_key = COMBINED_FILE_SERVICE_KEY;
    std::string search_text = {};
    bool exact_match = false;
    std::string typed_tag = {};  // an exact match finds this one, too: the search text may lack some of its characters
    bool inclusive = true;
    bool include_current = true;
    bool include_pending = true;
    bool add_namespaceless = false;
    bool collapse_siblings = false;
    JobKeyPtr job_key = {};
};

struct RelatedTagsQuery {
    ServiceKey service_key;
    Hash skip_hash;  // the file being tagged
    std::set<std::string> search_tags;
    size_t max_results;
    double max_time_to_take;  // seconds
};

namespace action {

inline constexpr ReadAction<std::vector<HashId>(FileQuery)> file_query_ids{"file_query_ids"};
inline constexpr ReadAction<std::vector<Predicate>(AutocompleteQuery)> autocomplete_predicates{
    "autocomplete_predicates"};
inline constexpr ReadAction<std::vector<Predicate>(ServiceKey)> file_system_predicates{"file_system_predicates"};
inline constexpr ReadAction<std::vector<Predicate>(RelatedTagsQuery)> related_tags{"related_tags"};

}  // namespace action
}  // namespace tarvel::client

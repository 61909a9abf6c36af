#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "client/core/ClientConstants.h"

// How tags are shown and ordered. Any thread may call all of these.

namespace tarvel::client {

// The options "show_namespaces" and "namespace_connector". These defaults hold until the client says otherwise, at its
// start and at each change.
struct TagDisplay {
    bool show_namespaces = true;
    std::string namespace_connector = ":";
};
void SetTagDisplay(TagDisplay display);

// A tag as text: in full, or for the user as the options want it.
std::string RenderTag(std::string_view tag, bool render_for_user);
std::string RenderNamespaceForUser(std::string_view tag_namespace);  // "unnamespaced" for the empty one

// Sorts tags in place. Sorts by incidence go by the counts; without any, all tags count the same.
void SortTags(TagSortType sort_type, std::vector<std::string>& tags,
              const std::map<std::string, int64_t>* tags_to_count = nullptr);

// The indices of the tags in the order of SortTags, for callers that keep more than a text for each.
struct CountedTag {
    std::string_view tag;
    int64_t count;
};
std::vector<size_t> GetTagSortOrder(TagSortType sort_type, const std::vector<CountedTag>& tags);

}  // namespace tarvel::client

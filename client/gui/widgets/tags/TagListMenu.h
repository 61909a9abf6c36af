#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/gui/widgets/tags/Term.h"

// What the right-click menu of a tag list offers, without a window.

namespace tarvel::client {

enum class TagListCommand {
    SEPARATOR,
    REMOVE_INCLUDE_PREDICATES,
    ADD_INCLUDE_PREDICATES,
    REMOVE_EXCLUDE_PREDICATES,
    ADD_EXCLUDE_PREDICATES,
    NEW_SEARCH_PAGE,
    NEW_SEARCH_PAGE_FOR_EACH,
    SELECT_FILES_WITH_ALL,
    SELECT_FILES_WITH_ANY,
    COPY_TERMS,
    COPY_SUB_TERMS,
    COPY_ALL_TAGS,
    COPY_ALL_TAGS_WITH_COUNTS,
    CENSORSHIP,
    PARENT,
    SIBLING,
};

struct TagListMenuItem {
    TagListCommand command;
    std::string label = {};
    std::string help = {};
};

struct TagListMenuState {
    Terms selected;
    std::string selected_text = {};  // of the only selected term, without counts
    size_t num_terms = 0;
    std::optional<Predicates> current_search = {};
    bool can_spawn_new_windows = true;
    bool has_page = false;
    bool has_counts = false;
};

std::vector<TagListMenuItem> GetTagListMenuItems(const TagListMenuState& state);

// Tags, namespaces and wildcards give one predicate of each kind; other predicates are only included.
struct IncludeExcludePredicates {
    Predicates include, exclude;
};
IncludeExcludePredicates GetIncludeExcludePredicates(const Terms& terms);

// The plain texts, and the values of inclusive tag predicates.
std::set<std::string> GetTagsOfTerms(const Terms& terms);

}  // namespace tarvel::client

#include "client/gui/widgets/tags/TagListMenu.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

using enum TagListCommand;
using Items = std::vector<TagListMenuItem>;

constexpr size_t MAX_TAGS_LABEL_LENGTH = 64;  // code points

void StartGroup(Items& items) {
    if (!items.empty() && items.back().command != SEPARATOR) items.push_back({SEPARATOR});
}

// As many of the tags as fit.
std::string GetTagsLabel(const std::set<std::string>& tags) {
    std::vector<std::string> sorted = SortNumericTags({tags.begin(), tags.end()});
    if (sorted.size() <= MAX_TAGS_LABEL_LENGTH) {
        std::string label = JoinTexts(sorted, ", ");
        if (CountCodePoints(label) <= MAX_TAGS_LABEL_LENGTH) return label;
    }
    std::string start;
    for (const std::string& tag : sorted) {
        std::string longer = fmt::format("{}{}, ", start, tag);
        if (CountCodePoints(longer) + 1 > MAX_TAGS_LABEL_LENGTH) break;
        start = std::move(longer);
    }
    return start.empty() ? "(many/long tags)" : start + "…";
}

void AddSearchItems(Items& items, const TagListMenuState& state, const std::string& selection) {
    const auto [include, exclude] = GetIncludeExcludePredicates(state.selected);
    auto in_search = [&](const Predicate& predicate) {
        return std::ranges::find(*state.current_search, predicate) != state.current_search->end();
    };
    if (std::ranges::any_of(include, in_search)) {
        items.push_back({REMOVE_INCLUDE_PREDICATES, fmt::format("discard {} from current search", selection),
                         "Remove the selected predicates from the current search."});
    }
    if (!std::ranges::all_of(include, in_search)) {
        items.push_back({ADD_INCLUDE_PREDICATES, fmt::format("require {} for current search", selection),
                         "Add the selected predicates from the current search."});
    }
    if (std::ranges::any_of(exclude, in_search)) {
        items.push_back({REMOVE_EXCLUDE_PREDICATES, fmt::format("permit {} for current search", selection),
                         "Stop disallowing the selected predicates from the current search."});
    }
    if (!std::ranges::all_of(exclude, in_search)) {
        items.push_back({ADD_EXCLUDE_PREDICATES, fmt::format("exclude {} from current search", selection),
                         "Disallow the selected predicates for the current search."});
    }
}

void AddSelectionItems(Items& items, const TagListMenuState& state) {
    const bool several = state.selected.size() > 1;
    const std::string selection = several ? "selected" : fmt::format("\"{}\"", state.selected_text);
    if (state.current_search) AddSearchItems(items, state, selection);

    StartGroup(items);
    if (state.can_spawn_new_windows) {
        items.push_back({NEW_SEARCH_PAGE, fmt::format("open a new search page for {}", selection),
                         "Open a new search page starting with the selected predicates."});
        if (several) {
            items.push_back({NEW_SEARCH_PAGE_FOR_EACH, "open new search pages for each in selection",
                             "Open one new search page for each selected predicate."});
        }
    }

    StartGroup(items);
    if (const auto tags = GetTagsOfTerms(state.selected); state.has_page && !tags.empty()) {
        const std::string label = GetTagsLabel(tags);
        items.push_back({SELECT_FILES_WITH_ALL, fmt::format("select files with \"{}\"", label),
                         "Select the files with these tags."});
        if (tags.size() > 1) {
            items.push_back({SELECT_FILES_WITH_ANY, fmt::format("select files with any of \"{}\"", label),
                             "Select the files with any of these tags."});
        }
    }

    StartGroup(items);
    items.push_back({COPY_TERMS, fmt::format("copy {}", selection), "Copy the selected predicates to your clipboard."});
    const auto [tag_namespace, subtag] = SplitTag(state.selected_text);
    if (several || !tag_namespace.empty()) {
        items.push_back({COPY_SUB_TERMS, several ? "copy selected subtags" : fmt::format("copy \"{}\"", subtag),
                         "Copy the selected sub-predicates to your clipboard."});
    }
}

void AddTagRuleItems(Items& items, const Terms& selected) {
    const bool single = selected.size() == 1;
    const std::string_view text = single ? selected.front().GetText() : "selection";
    if (single) items.push_back({CENSORSHIP, fmt::format("censor {}", text), "Hide this tag from view in future."});
    items.push_back({PARENT, fmt::format("add parents to {}", text), "Add a parent to this tag."});
    items.push_back({SIBLING, fmt::format("add siblings to {}", text), "Add a sibling to this tag."});
}

}  // namespace

std::vector<TagListMenuItem> GetTagListMenuItems(const TagListMenuState& state) {
    Items items;
    if (!state.selected.empty()) AddSelectionItems(items, state);

    if (state.selected.size() < state.num_terms) {
        StartGroup(items);
        items.push_back({COPY_ALL_TAGS, "copy all tags", "Copy all the predicates in this list to your clipboard."});
        if (state.has_counts) {
            items.push_back({COPY_ALL_TAGS_WITH_COUNTS, "copy all tags with counts",
                             "Copy all the predicates in this list, with their counts, to your clipboard."});
        }
    }

    if (state.can_spawn_new_windows && !state.selected.empty() && !state.selected.front().GetPredicate()) {
        StartGroup(items);
        AddTagRuleItems(items, state.selected);
    }
    return items;
}

IncludeExcludePredicates GetIncludeExcludePredicates(const Terms& terms) {
    IncludeExcludePredicates result;
    for (const Term& term : terms) {
        const Predicate predicate = term.ToPredicate();
        const PredicateType type = predicate.GetType();
        if (type == PREDICATE_TYPE_TAG || type == PREDICATE_TYPE_NAMESPACE || type == PREDICATE_TYPE_WILDCARD) {
            result.include.emplace_back(type, predicate.GetValue(), true);
            result.exclude.emplace_back(type, predicate.GetValue(), false);
        } else {
            result.include.push_back(predicate);
        }
    }
    return result;
}

std::set<std::string> GetTagsOfTerms(const Terms& terms) {
    std::set<std::string> tags;
    for (const Term& term : terms) {
        const Predicate* predicate = term.GetPredicate();
        if (!predicate) {
            tags.emplace(term.GetText());
        } else if (predicate->GetType() == PREDICATE_TYPE_TAG && predicate->IsInclusive()) {
            tags.insert(predicate->GetValue<std::string>());
        }
    }
    return tags;
}

}  // namespace tarvel::client

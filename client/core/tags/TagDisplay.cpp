#include "client/core/tags/TagDisplay.h"

#include <algorithm>
#include <compare>
#include <numeric>
#include <utility>

#include <fmt/format.h>

#include "foundation/base/Snapshot.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

Snapshot<TagDisplay>& GetTagDisplay() {
    static Snapshot<TagDisplay>& display = *new Snapshot<TagDisplay>(std::make_shared<TagDisplay>());
    return display;
}

struct SortedTag {
    std::pair<std::string, std::string> text_key;
    std::string tag_namespace;
    int64_t count;
};

// Comes after every lower-case namespace.
constexpr const char* NO_NAMESPACE = "{";

enum class TextKey { NAMESPACE_AND_SUBTAG, GROUPED_BY_NAMESPACE, SUBTAG };

SortedTag MakeSortedTag(const CountedTag& tag, TextKey text_key) {
    auto [tag_namespace, subtag] = SplitTag(tag.tag);
    std::string subtag_key = ConvertTagToSortable(subtag);
    std::string first_key;
    if (text_key == TextKey::GROUPED_BY_NAMESPACE) {
        first_key = tag_namespace.empty() ? NO_NAMESPACE : tag_namespace;
    } else if (text_key == TextKey::NAMESPACE_AND_SUBTAG) {
        first_key = tag_namespace.empty() ? subtag_key : ConvertTagToSortable(tag_namespace);
    }
    return {{std::move(first_key), std::move(subtag_key)},
            tag_namespace.empty() ? NO_NAMESPACE : std::move(tag_namespace),
            tag.count};
}

std::strong_ordering Directed(std::strong_ordering order, bool descending) {
    return descending ? 0 <=> order : order;
}

}  // namespace

void SetTagDisplay(TagDisplay display) {
    GetTagDisplay().Store(std::make_shared<TagDisplay>(std::move(display)));
}

std::string RenderTag(std::string_view tag, bool render_for_user) {
    auto [tag_namespace, subtag] = SplitTag(tag);
    if (tag_namespace.empty()) return subtag;
    if (!render_for_user) return fmt::format("{}:{}", tag_namespace, subtag);
    auto display = GetTagDisplay().Load();
    return display->show_namespaces ? tag_namespace + display->namespace_connector + subtag : subtag;
}

std::string RenderNamespaceForUser(std::string_view tag_namespace) {
    return tag_namespace.empty() ? "unnamespaced" : std::string(tag_namespace);
}

void SortTags(TagSortType sort_type, std::vector<std::string>& tags,
              const std::map<std::string, int64_t>* tags_to_count) {
    std::vector<CountedTag> counted;
    counted.reserve(tags.size());
    for (const std::string& tag : tags) {
        const bool has_count = tags_to_count && tags_to_count->contains(tag);
        counted.push_back({tag, has_count ? tags_to_count->at(tag) : 0});
    }
    std::vector<std::string> sorted;
    sorted.reserve(tags.size());
    for (size_t index : GetTagSortOrder(sort_type, counted)) sorted.push_back(std::move(tags[index]));
    tags = std::move(sorted);
}

std::vector<size_t> GetTagSortOrder(TagSortType sort_type, const std::vector<CountedTag>& tags) {
    TextKey text_key = TextKey::NAMESPACE_AND_SUBTAG;
    if (sort_type == SORT_BY_LEXICOGRAPHIC_NAMESPACE_ASC || sort_type == SORT_BY_LEXICOGRAPHIC_NAMESPACE_DESC) {
        text_key = TextKey::GROUPED_BY_NAMESPACE;
    } else if (sort_type == SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_ASC ||
               sort_type == SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_DESC) {
        text_key = TextKey::SUBTAG;
    }
    bool by_namespace = sort_type == SORT_BY_INCIDENCE_NAMESPACE_ASC || sort_type == SORT_BY_INCIDENCE_NAMESPACE_DESC;
    bool by_incidence = by_namespace || sort_type == SORT_BY_INCIDENCE_ASC || sort_type == SORT_BY_INCIDENCE_DESC;
    bool descending = sort_type % 2 == 1;

    std::vector<SortedTag> keys;
    keys.reserve(tags.size());
    for (const CountedTag& tag : tags) keys.push_back(MakeSortedTag(tag, text_key));

    auto compare = [&](const SortedTag& a, const SortedTag& b) {
        if (!by_incidence) return Directed(a.text_key <=> b.text_key, descending);
        if (by_namespace && a.tag_namespace != b.tag_namespace) {
            return Directed(a.tag_namespace <=> b.tag_namespace, !descending);
        }
        if (a.count != b.count) return Directed(a.count <=> b.count, descending);
        // Where counts are equal, the most frequent first reads from A to Z, and the reverse from Z to A.
        return Directed(a.text_key <=> b.text_key, !descending);
    };
    std::vector<size_t> order(tags.size());
    std::iota(order.begin(), order.end(), 0);
    StableSort(order, [&](size_t a, size_t b) { return compare(keys[a], keys[b]) < 0; });
    return order;
}

}  // namespace tarvel::client

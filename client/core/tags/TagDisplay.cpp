#include "client/core/tags/TagDisplay.h"

#include <algorithm>
#include <tuple>
#include <utility>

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
    std::string tag;
    std::pair<std::string, std::string> text_key;
    std::string tag_namespace;
    int64_t count;
};

// Comes after every lower-case namespace.
constexpr const char* NO_NAMESPACE = "{";

enum class TextKey { NAMESPACE_AND_SUBTAG, GROUPED_BY_NAMESPACE, SUBTAG };

SortedTag MakeSortedTag(std::string tag, TextKey text_key) {
    auto [tag_namespace, subtag] = SplitTag(tag);
    std::string subtag_key = ConvertTagToSortable(subtag);
    std::string first_key;
    if (text_key == TextKey::GROUPED_BY_NAMESPACE) {
        first_key = tag_namespace.empty() ? NO_NAMESPACE : tag_namespace;
    } else if (text_key == TextKey::NAMESPACE_AND_SUBTAG) {
        first_key = tag_namespace.empty() ? subtag_key : ConvertTagToSortable(tag_namespace);
    }
    return {std::move(tag),
            {std::move(first_key), std::move(subtag_key)},
            tag_namespace.empty() ? NO_NAMESPACE : std::move(tag_namespace),
            1};
}

// Equal ones keep their order, whatever the direction.
template <class Member>
void SortBy(std::vector<SortedTag>& tags, Member SortedTag::* key, bool descending) {
    StableSort(tags, [key, descending](const SortedTag& a, const SortedTag& b) {
        return descending ? b.*key < a.*key : a.*key < b.*key;
    });
}

}  // namespace

void SetTagDisplay(TagDisplay display) {
    GetTagDisplay().Store(std::make_shared<TagDisplay>(std::move(display)));
}

std::string RenderTag(std::string_view tag, bool render_for_user) {
    auto [tag_namespace, subtag] = SplitTag(tag);
    if (tag_namespace.empty()) return subtag;
    if (!render_for_user) return tag_namespace + ":" + subtag;
    auto display = GetTagDisplay().Load();
    return display->show_namespaces ? tag_namespace + display->namespace_connector + subtag : subtag;
}

std::string RenderNamespaceForUser(std::string_view tag_namespace) {
    return tag_namespace.empty() ? "unnamespaced" : std::string(tag_namespace);
}

void SortTags(TagSortType sort_type, std::vector<std::string>& tags,
              const std::map<std::string, int64_t>* tags_to_count) {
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

    std::vector<SortedTag> sorted;
    sorted.reserve(tags.size());
    for (std::string& tag : tags) {
        SortedTag& item = sorted.emplace_back(MakeSortedTag(std::move(tag), text_key));
        if (!tags_to_count) continue;
        auto count = tags_to_count->find(item.tag);
        item.count = count == tags_to_count->end() ? 0 : count->second;
    }
    if (by_incidence) {
        // Where counts are equal, the most frequent first reads from A to Z, and the reverse from Z to A.
        SortBy(sorted, &SortedTag::text_key, !descending);
        SortBy(sorted, &SortedTag::count, descending);
        if (by_namespace) SortBy(sorted, &SortedTag::tag_namespace, !descending);
    } else {
        SortBy(sorted, &SortedTag::text_key, descending);
    }
    std::transform(sorted.begin(), sorted.end(), tags.begin(), [](SortedTag& item) { return std::move(item.tag); });
}

}  // namespace tarvel::client

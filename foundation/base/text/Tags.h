#pragma once

#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/base/text/Text.h"

namespace tarvel {

// A tag is text of the form "namespace:subtag", or a bare "subtag". Every tag that enters the system is cleaned first,
// so that equal tags are stored once; server and clients clean alike.
//
// A subtag without a namespace that itself begins with ":" is written with one more, so that it reads back the same:
// the tag of the subtag ":)" is "::)".

inline constexpr size_t MAX_TAG_LENGTH = 1024;  // code points

// Split at the first ":"; without one the namespace is empty.
std::pair<std::string, std::string> SplitTag(std::string_view tag);
std::string CombineTag(std::string_view tag_namespace, std::string_view subtag);

// Cut to its length limit, lower-cased, on one line, with single blanks, and without blanks, "-" and "system:" at the
// front of namespace and subtag. A cleaned tag cleans to itself. May come out empty, or with an empty subtag.
std::string CleanTag(std::string_view tag);

// The cleaned tags of any collection of texts, without those whose subtag is empty.
template <class Tags>
std::set<std::string> CleanTags(const Tags& tags);

// Throws SizeException for a tag whose subtag is empty.
void CheckTagNotEmpty(std::string_view tag);

// Whether any entry blocks the tag. "" blocks all tags without a namespace, ":" all with one, "creator:" all of that
// namespace, "creator:someone" that tag, and "someone" that subtag in any namespace.
bool CensorshipMatch(std::string_view tag, const std::set<std::string>& censorship_entries);

// Tags sort as other human texts do: page:9 before page:10.
inline std::string ConvertTagToSortable(std::string_view tag) {
    return HumanTextSortKey(tag);
}
std::vector<std::string> SortNumericTags(std::vector<std::string> tags);

// For summaries such as "page:1-20": only the first and the last of sorted tags when all of them are numbers, such as
// pages and chapters. Other lists, such as names, stay whole: their middle would be missed.
std::vector<std::string> CollapseMultipleSortedNumericTagsToMinMax(std::vector<std::string> tags);

// ---- details

template <class Tags>
std::set<std::string> CleanTags(const Tags& tags) {
    std::set<std::string> result;
    for (const auto& tag : tags) {
        std::string clean = CleanTag(tag);
        if (!SplitTag(clean).second.empty()) result.insert(std::move(clean));
    }
    return result;
}

}  // namespace tarvel

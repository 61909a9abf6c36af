#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/base/Bytes.h"

// How a text that somebody types finds tags. "*" stands for any run of characters.

namespace tarvel::client {

class TagSiblings;

// These do not count in searches, so that nobody has to type them.
inline constexpr std::string_view IGNORED_TAG_SEARCH_CHARACTERS = "[](){}\"'";

// Returns whether the text has a "*" anywhere but at its end. Such a text is matched literally.
bool IsComplexWildcard(std::string_view text);

// The tag or search text with single "*"s and, unless it is a complex wildcard, without the ignored characters in its
// subtag. A subtag of nothing else keeps them.
std::string ConvertTagToSearchable(std::string_view tag);
// The same for a subtag alone, in which a colon ends no namespace.
std::string ConvertSubtagToSearchable(std::string_view subtag);

// Whether the database's full-text index, which knows only letters and digits, can find the text.
bool HasIndexedWord(std::string_view text);

struct SearchTexts {
    std::string wildcard_text;  // as it was typed
    std::string search_text;    // finds everything that begins so
};
SearchTexts ConvertEntryTextToSearchText(std::string_view entry_text);

// Says which tags a search text finds. A text with a colon must match from the start of the tag or of its subtag; one
// without matches at the start of any word, too. Either must end at the end of a word, unless
// it ends in "*". With siblings, a tag is also found by its other names on the service.
//
// The siblings must outlive this object. Thread-safe.
class TagSearch {
public:
    TagSearch(ServiceKey tag_service_key, std::string search_text, const TagSiblings* siblings);
    ~TagSearch();

    bool Finds(std::string_view tag) const;

private:
    class Pattern;

    const ServiceKey tag_service_key_;
    const std::string search_text_;
    const TagSiblings* const siblings_;
    const std::unique_ptr<const Pattern> pattern_;  // reads search_text_
};

// The tags that the search text finds, in their order.
std::vector<std::string> FilterTagsBySearchText(const ServiceKey& tag_service_key, std::string_view search_text,
                                                const std::vector<std::string>& tags, const TagSiblings* siblings);

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/gui/widgets/tags/Term.h"

// What the text of a tag autocomplete means, and which rows its list has besides the fetched ones. Thread-safe.

namespace tarvel::client {

class TagParentsManager;
class TagSiblings;

// The text of an autocomplete, parsed.
struct AutocompleteEntry {
    std::string raw_entry;
    bool inclusive = true;      // false after a leading "-" in a search
    std::string tag;            // as typed, cleaned
    std::string wildcard_text;  // the same in searchable form
    std::string search_text;    // the same with a trailing "*"
    bool explicit_wildcard = false;
    std::optional<std::string> cache_text;  // none for an explicit wildcard
    Predicate entry_predicate;
    std::optional<Predicate> sibling_predicate;  // when entering tags: the ideal sibling of the entered tag

    // Whether it asks for the predicates of the empty box: no tag begins with "system:". The other texts are empty
    // then.
    bool IsForSystemPredicates() const;
    bool IsBlank() const { return search_text.empty() || search_text == ":" || search_text == "*"; }
    bool HasSubtag() const;
    // The namespace predicate for "series:" and "series:*".
    std::optional<Predicate> GetNamespacePredicate() const;
    // The entry predicate, unless its subtag is empty.
    std::optional<Predicate> GetTypedPredicate() const;
};

AutocompleteEntry ParseReadEntry(std::string raw_entry, const ServiceKey& tag_service_key, const TagSiblings& siblings);
AutocompleteEntry ParseWriteEntry(std::string raw_entry, const ServiceKey& tag_service_key,
                                  const TagSiblings& siblings);

// Whether the results of the cache text include all results of the new text.
bool CacheCanBeUsedForInput(const std::optional<std::string>& cache_text, const std::optional<std::string>& new_text);
// Whether the text is too short for a prefix search, or has nothing that it could find. The threshold counts code
// points of the subtag, those from U+2E80 on as two.
bool ShouldDoExactSearch(const std::optional<std::string>& cache_text, std::optional<int64_t> threshold);

void InsertStaticPredicatesForRead(Terms& terms, const AutocompleteEntry& entry, bool include_unusual_predicate_types,
                                   const std::optional<Predicate>& or_under_construction);
// With a parents manager, each tag is followed by its parents.
void InsertStaticPredicatesForWrite(Terms& terms, const AutocompleteEntry& entry, const ServiceKey& tag_service_key,
                                    const TagParentsManager* parents);

}  // namespace tarvel::client

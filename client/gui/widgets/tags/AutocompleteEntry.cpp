#include "client/gui/widgets/tags/AutocompleteEntry.h"

#include <algorithm>

#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSearch.h"
#include "client/core/tag_rules/TagSiblings.h"
#include "client/gui/widgets/tags/TermList.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

AutocompleteEntry ParseTexts(std::string raw_entry, std::string_view text) {
    AutocompleteEntry entry;
    auto [wildcard_text, search_text] = ConvertEntryTextToSearchText(text);
    entry.raw_entry = std::move(raw_entry);
    entry.tag = CleanTag(text);
    entry.explicit_wildcard = HasText(text, "*");
    if (!entry.explicit_wildcard) entry.cache_text = wildcard_text;
    entry.wildcard_text = std::move(wildcard_text);
    entry.search_text = std::move(search_text);
    return entry;
}

// A predicate that is in the list keeps its counts. Returns whether it was there.
bool MoveToTop(Terms& terms, const Term& term) {
    auto found = std::ranges::find(terms, term);
    if (found == terms.end()) return false;
    std::rotate(terms.begin(), found, found + 1);
    return true;
}

void PutAtTop(Terms& terms, const Predicate& predicate) {
    const Term term(predicate);
    if (!MoveToTop(terms, term)) terms.insert(terms.begin(), term);
}

// Adds the parents of each tag below it. One that several tags share stands below the last of them.
Terms ExpandTerms(const TagParentsManager& parents, const ServiceKey& tag_service_key, const Terms& terms) {
    Terms expanded;
    for (const Term& term : terms) {
        expanded.push_back(term);
        if (!term.HasType(PREDICATE_TYPE_TAG)) continue;
        for (const TagText& parent :
             parents.GetParents(tag_service_key, term.GetPredicate()->GetValue<std::string>())) {
            expanded.emplace_back(Predicate(PREDICATE_TYPE_PARENT, parent.str()));
        }
    }
    if (expanded.size() == terms.size()) return expanded;
    TermList unique;
    unique.AppendTerms(expanded);
    return unique.GetTerms();
}

// The wildcard as it was typed: searches compare it with whole tags, in which every character counts.
Predicate MakeWildcard(const AutocompleteEntry& entry) {
    return Predicate(PREDICATE_TYPE_WILDCARD, entry.tag, entry.inclusive);
}

// The same with a "*" at its end.
Predicate MakeOpenWildcard(const AutocompleteEntry& entry) {
    const char* end = entry.tag.ends_with('*') ? "" : "*";
    return Predicate(PREDICATE_TYPE_WILDCARD, entry.tag + end, entry.inclusive);
}

// Most Chinese and Japanese words have two characters, so each of those counts as two.
int64_t CountLetters(std::string_view text) {
    size_t count = CountCodePoints(text);
    for (size_t at = 0; at < text.size(); ++at) count += text.substr(at) >= "\u2E80";
    return static_cast<int64_t>(count);
}

bool BeginsLikeSystemPredicate(std::string_view text) {
    return ToLower(text).starts_with("system:");
}

}  // namespace

bool AutocompleteEntry::IsForSystemPredicates() const {
    return raw_entry.empty() || BeginsLikeSystemPredicate(raw_entry);
}

bool AutocompleteEntry::HasSubtag() const {
    return !IsBlank() && !SplitTag(search_text).second.empty();
}

std::optional<Predicate> AutocompleteEntry::GetNamespacePredicate() const {
    auto [tag_namespace, subtag] = SplitTag(search_text);
    if (tag_namespace.empty() || (!subtag.empty() && subtag != "*")) return std::nullopt;
    return Predicate(PREDICATE_TYPE_NAMESPACE, tag_namespace, inclusive);
}

std::optional<Predicate> AutocompleteEntry::GetTypedPredicate() const {
    if (SplitTag(entry_predicate.GetValue<std::string>()).second.empty()) return std::nullopt;
    return entry_predicate;
}

AutocompleteEntry ParseReadEntry(std::string raw_entry, const ServiceKey& tag_service_key,
                                 const TagSiblings& siblings) {
    const bool inclusive = !raw_entry.starts_with('-');
    const std::string text = BeginsLikeSystemPredicate(raw_entry) ? "" : raw_entry.substr(inclusive ? 0 : 1);
    AutocompleteEntry entry = ParseTexts(std::move(raw_entry), text);
    entry.inclusive = inclusive;
    entry.entry_predicate =
        entry.explicit_wildcard
            ? MakeOpenWildcard(entry)
            : Predicate(PREDICATE_TYPE_TAG, siblings.CollapseTag(tag_service_key, entry.tag), inclusive);
    return entry;
}

AutocompleteEntry ParseWriteEntry(std::string raw_entry, const ServiceKey& tag_service_key,
                                  const TagSiblings& siblings) {
    AutocompleteEntry entry = ParseTexts(raw_entry, raw_entry);
    entry.entry_predicate = Predicate(PREDICATE_TYPE_TAG, entry.tag);
    const std::string sibling = siblings.CollapseTag(tag_service_key, entry.tag);
    if (sibling != entry.tag) entry.sibling_predicate = Predicate(PREDICATE_TYPE_TAG, sibling);
    return entry;
}

bool CacheCanBeUsedForInput(const std::optional<std::string>& cache_text, const std::optional<std::string>& new_text) {
    if (!cache_text || !new_text) return false;
    return HasText(*cache_text, ":") == HasText(*new_text, ":") && new_text->starts_with(*cache_text);
}

bool ShouldDoExactSearch(const std::optional<std::string>& cache_text, std::optional<int64_t> threshold) {
    if (!cache_text) return false;
    const std::string subtag = SplitTag(*cache_text).second;
    return !HasIndexedWord(subtag) || (threshold && CountLetters(subtag) <= *threshold);
}

void InsertStaticPredicatesForRead(Terms& terms, const AutocompleteEntry& entry, bool include_unusual_predicate_types,
                                   const std::optional<Predicate>& or_under_construction) {
    if (!entry.IsBlank()) {
        if (include_unusual_predicate_types && entry.explicit_wildcard) {
            PutAtTop(terms, MakeOpenWildcard(entry));
            PutAtTop(terms, MakeWildcard(entry));
        } else if (auto whole_namespace = entry.GetNamespacePredicate();
                   include_unusual_predicate_types && whole_namespace) {
            PutAtTop(terms, *whole_namespace);
        }
        MoveToTop(terms, Term(entry.entry_predicate));
    }
    if (or_under_construction) terms.emplace(terms.begin(), *or_under_construction);
}

void InsertStaticPredicatesForWrite(Terms& terms, const AutocompleteEntry& entry, const ServiceKey& tag_service_key,
                                    const TagParentsManager* parents) {
    if (!entry.HasSubtag()) return;
    PutAtTop(terms, entry.entry_predicate);
    if (entry.sibling_predicate) PutAtTop(terms, *entry.sibling_predicate);
    if (parents) terms = ExpandTerms(*parents, tag_service_key, terms);
}

}  // namespace tarvel::client

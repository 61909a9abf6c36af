#include "client/gui/widgets/tags/ListBoxTagsPredicates.h"

#include "client/core/services/ServicesManager.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

ListBoxTagsPredicates::ListBoxTagsPredicates(wxWindow* parent, GUIContext& context, int height_num_chars)
    : ListBoxTags(parent, context, height_num_chars) {
    has_counts_ = true;
}

Predicates ListBoxTagsPredicates::GetPredicates() const {
    Predicates predicates;
    for (const Term& term : terms_.GetTerms()) predicates.push_back(term.ToPredicate());
    return predicates;
}

Predicate::TextContext ListBoxTagsPredicates::GetTextContext() const {
    return {.services = &context_.services()};
}

std::string ListBoxTagsPredicates::GetTextFromTerm(const Term& term) const {
    return term.GetPredicate()->ToString(GetTextContext());
}

std::string ListBoxTagsPredicates::GetSimplifiedTextFromTerm(const Term& term) const {
    // A parent's text is indented.
    return std::string(Trim(term.GetPredicate()->ToString({.services = &context_.services(), .with_count = false})));
}

std::vector<std::string> ListBoxTagsPredicates::GetAllTagsForClipboard(bool with_counts) const {
    std::vector<std::string> texts;
    for (const Term& term : terms_.GetTerms()) {
        texts.push_back(term.GetPredicate()->ToString({.services = &context_.services(), .with_count = with_counts}));
    }
    return texts;
}

}  // namespace tarvel::client

#include "client/gui/widgets/tags/ListBoxTagsPredicates.h"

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
    return MakeTextContext(context_);
}

std::string ListBoxTagsPredicates::GetTextFromTerm(const Term& term) const {
    return term.GetPredicate()->ToString(GetTextContext());
}

std::string ListBoxTagsPredicates::GetSimplifiedTextFromTerm(const Term& term) const {
    // A parent's text is indented.
    return std::string(Trim(term.GetPredicate()->ToString(MakeTextContext(context_, false))));
}

std::vector<std::string> ListBoxTagsPredicates::GetAllTagsForClipboard(bool with_counts) const {
    std::vector<std::string> texts;
    for (const Term& term : terms_.GetTerms()) {
        texts.push_back(term.GetPredicate()->ToString(MakeTextContext(context_, with_counts)));
    }
    return texts;
}

}  // namespace tarvel::client

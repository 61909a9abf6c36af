#include "client/gui/widgets/tags/ListBoxTagsAC.h"

#include <algorithm>

#include "client/core/options/ClientOptions.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/gui/widgets/predicates/FleshOutPredicates.h"

namespace tarvel::client {

ListBoxTagsAC::ListBoxTagsAC(wxWindow* parent, GUIContext& context, Callback callback, ServiceKey service_key,
                             int height_num_chars)
    : ListBoxTagsPredicates(parent, context, height_num_chars),
      service_key_(std::move(service_key)),
      callback_(std::move(callback)) {}

void ListBoxTagsAC::SetPredicates(const Predicates& predicates) {
    TermList unique;
    unique.AppendTerms(ToTerms(predicates));
    SetTerms(unique.GetTerms());
}

void ListBoxTagsAC::SetTerms(Terms terms) {
    auto is_same = [](const Term& a, const Term& b) {
        return a == b && a.GetPredicate()->GetCurrentCount() == b.GetPredicate()->GetCurrentCount() &&
               a.GetPredicate()->GetPendingCount() == b.GetPredicate()->GetPendingCount();
    };
    if (std::ranges::equal(terms, terms_.GetTerms(), is_same)) return;

    // The counts of system predicates change while the user looks for one of them.
    const auto is_tag = [](const Term& term) { return term.GetPredicate()->GetType() == PREDICATE_TYPE_TAG; };
    const bool only_counts_change = std::ranges::equal(terms, terms_.GetTerms()) && std::ranges::none_of(terms, is_tag);
    if (!only_counts_change) terms_.Clear();
    terms_.ReplaceTerms(std::move(terms));
    DataHasChanged();
    if (only_counts_change) return;
    Scroll(-1, 0);
    if (HasValues()) Hit(false, false, GetRowToSelect());
}

void ListBoxTagsAC::SetTagService(ServiceKey service_key) {
    service_key_ = std::move(service_key);
    Refresh();
}

void ListBoxTagsAC::Activate() {
    Choose(GetSelectedPredicates(), WasActivatedWithShift());
}

void ListBoxTagsAC::Choose(Predicates predicates, bool shift_down) {
    std::erase_if(predicates, [](const Predicate& predicate) { return predicate.GetType() == PREDICATE_TYPE_PARENT; });

    const auto token = tasks_.token();
    predicates = FleshOutPredicates(this, context_, predicates);
    if (!token.expired() && !predicates.empty()) callback_(std::move(predicates), shift_down);
}

size_t ListBoxTagsAC::GetRowToSelect() const {
    const bool needs_count = context_.options().GetBoolean("ac_select_first_with_count");
    for (size_t row = 0; row < size(); ++row) {
        const Term& term = terms_.GetTerm(row);
        if (term.HasType(PREDICATE_TYPE_OR_CONTAINER)) continue;
        const bool is_tag = term.HasType(PREDICATE_TYPE_TAG) || term.HasType(PREDICATE_TYPE_PARENT);
        if (!needs_count || !is_tag || term.GetPredicate()->HasNonZeroCount()) return row;
    }
    return 0;
}

ListBoxTagsACRead::ListBoxTagsACRead(wxWindow* parent, GUIContext& context, Callback callback, ServiceKey service_key,
                                     int height_num_chars)
    : ListBoxTagsAC(parent, context, std::move(callback), std::move(service_key), height_num_chars) {
    ors_are_under_construction_ = true;
}

Predicate::TextContext ListBoxTagsACRead::GetTextContext() const {
    Predicate::TextContext text_context = ListBoxTagsAC::GetTextContext();
    text_context.render_for_user = true;
    text_context.or_under_construction = true;
    return text_context;
}

Predicate::TextContext ListBoxTagsACWrite::GetTextContext() const {
    Predicate::TextContext text_context = ListBoxTagsAC::GetTextContext();
    text_context.siblings = &context_.tag_siblings();
    text_context.sibling_service_key = service_key_;
    return text_context;
}

}  // namespace tarvel::client

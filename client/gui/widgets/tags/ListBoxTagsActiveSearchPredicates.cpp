#include "client/gui/widgets/tags/ListBoxTagsActiveSearchPredicates.h"

#include <unordered_set>

#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

ListBoxTagsActiveSearchPredicates::ListBoxTagsActiveSearchPredicates(wxWindow* parent, GUIContext& context,
                                                                     Bytes page_key,
                                                                     const Predicates& initial_predicates)
    : ListBoxTagsPredicates(parent, context, 6) {
    has_counts_ = false;
    page_key_ = std::move(page_key);
    get_current_predicates_ = [this] { return GetPredicates(); };
    terms_.AppendTerms(ToTerms(initial_predicates));
    DataHasChanged();

    tasks_.Subscribe(topic::enter_predicates, [this](const Bytes& key, const Predicates& predicates, EnterMode mode) {
        if (key == page_key_) EnterPredicates(predicates, mode);
    });
}

void ListBoxTagsActiveSearchPredicates::EnterPredicates(const Predicates& predicates, EnterMode mode) {
    if (predicates.empty()) return;
    const std::unordered_set<Term> present(terms_.GetTerms().begin(), terms_.GetTerms().end());
    Terms added, removed;
    for (const Predicate& predicate : predicates) {
        Term term(predicate.GetCountlessCopy());
        if (present.contains(term)) {
            if (mode != EnterMode::ADD_ONLY) removed.push_back(std::move(term));
        } else if (mode != EnterMode::REMOVE_ONLY) {
            added.push_back(std::move(term));
            if (auto inverse = predicate.GetInverseCopy()) removed.emplace_back(std::move(*inverse));
        }
    }
    terms_.RemoveTerms(removed);
    terms_.AppendTerms(added);
    SortByText();
    DataHasChanged();
    context_.publisher().pub(topic::refresh_query, *page_key_);
}

Predicate::TextContext ListBoxTagsActiveSearchPredicates::GetTextContext() const {
    Predicate::TextContext text_context = ListBoxTagsPredicates::GetTextContext();
    text_context.render_for_user = true;
    return text_context;
}

void ListBoxTagsActiveSearchPredicates::ProcessMenuPredicateEvent(const Predicates& predicates, EnterMode mode) {
    EnterPredicates(predicates, mode);
}

}  // namespace tarvel::client

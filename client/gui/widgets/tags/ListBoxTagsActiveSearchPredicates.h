#pragma once

#include "client/gui/widgets/tags/ListBoxTagsPredicates.h"

namespace tarvel::client {

// The predicates of a page's search. It follows topic::enter_predicates, and publishes topic::refresh_query after each
// change. Activating or deleting a row takes it out of the search.
class ListBoxTagsActiveSearchPredicates : public ListBoxTagsPredicates {
public:
    ListBoxTagsActiveSearchPredicates(wxWindow* parent, GUIContext& context, Bytes page_key,
                                      const Predicates& initial_predicates = {});

    // A predicate that is present is removed; an absent one is added and replaces its inverse.
    void EnterPredicates(const Predicates& predicates, EnterMode mode = EnterMode::TOGGLE);

protected:
    void Activate() override { EnterPredicates(GetSelectedPredicates()); }
    void DeleteActivate() override { Activate(); }
    Predicate::TextContext GetTextContext() const override;
    void ProcessMenuPredicateEvent(const Predicates& predicates, EnterMode mode) override;
};

}  // namespace tarvel::client

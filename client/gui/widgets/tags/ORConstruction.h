#pragma once

#include <optional>

#include "client/media/search/Predicate.h"

namespace tarvel::client {

// The OR predicate that the user builds in a search box by choosing predicates with Shift held.
class ORConstruction {
public:
    std::optional<Predicate> GetPredicate() const;  // none while nothing is under construction
    size_t GetNumMembers() const { return members_.size(); }

    // Takes what the user chose, which may include the OR predicate itself. Returns the predicates to enter into the
    // search: none while Shift is held.
    Predicates Choose(Predicates chosen, bool shift_down);
    void Rewind();  // drops the last member
    void Cancel() { members_.clear(); }

private:
    void AddMembers(const Predicates& predicates);

    Predicates members_;
};

}  // namespace tarvel::client

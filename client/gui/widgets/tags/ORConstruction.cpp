#include "client/gui/widgets/tags/ORConstruction.h"

#include <algorithm>

namespace tarvel::client {

std::optional<Predicate> ORConstruction::GetPredicate() const {
    if (members_.empty()) return std::nullopt;
    return Predicate::Or(members_);
}

Predicates ORConstruction::Choose(Predicates chosen, bool shift_down) {
    const std::optional<Predicate> under_construction = GetPredicate();
    const bool or_was_chosen = under_construction && std::erase(chosen, *under_construction) > 0;
    if (shift_down) {
        AddMembers(chosen);
        return {};
    }
    if (!under_construction) return chosen;

    if (!or_was_chosen) AddMembers(std::exchange(chosen, {}));
    chosen.push_back(members_.size() == 1 ? members_.front() : Predicate::Or(members_));
    members_.clear();
    return chosen;
}

void ORConstruction::Rewind() {
    if (!members_.empty()) members_.pop_back();
}

void ORConstruction::AddMembers(const Predicates& predicates) {
    for (const Predicate& predicate : predicates) {
        if (std::ranges::find(members_, predicate) == members_.end()) members_.push_back(predicate);
    }
}

}  // namespace tarvel::client

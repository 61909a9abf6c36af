#include "client/gui/widgets/tags/TermList.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"

namespace tarvel::client {

const Term& TermList::GetTerm(size_t index) const {
    if (index >= terms_.size()) throw DataMissing(fmt::format("No term for index {}", index));
    return terms_[index];
}

void TermList::AppendTerms(const Terms& terms) {
    // The last occurrence of a term decides its place, so the new order is built from the end.
    Terms ordered;
    ordered.reserve(terms_.size() + terms.size());
    std::unordered_set<Term> seen(terms.size());
    for (auto term = terms.rbegin(); term != terms.rend(); ++term) {
        if (seen.insert(*term).second) ordered.push_back(*term);
    }
    for (auto term = terms_.rbegin(); term != terms_.rend(); ++term) {
        if (!seen.contains(*term)) ordered.push_back(*term);
    }
    std::ranges::reverse(ordered);
    ReplaceTerms(std::move(ordered));
}

void TermList::RemoveTerms(const Terms& terms) {
    const std::unordered_set<Term> removed(terms.begin(), terms.end());
    Terms kept = terms_;
    std::erase_if(kept, [&](const Term& term) { return removed.contains(term); });
    ReplaceTerms(std::move(kept));
}

void TermList::ReplaceTerms(Terms unique_terms) {
    const Terms selected_terms = GetSelectedTerms();
    const std::unordered_set<Term> was_selected(selected_terms.begin(), selected_terms.end());
    std::optional<Term> last_hit;
    if (last_hit_index_) last_hit = terms_[*last_hit_index_];

    terms_ = std::move(unique_terms);
    selected_.assign(terms_.size(), false);
    if (!was_selected.empty()) {
        for (size_t i = 0; i < terms_.size(); ++i) selected_[i] = was_selected.contains(terms_[i]);
    }

    if (terms_.empty()) {
        last_hit_index_.reset();
    } else if (last_hit) {
        const auto index = static_cast<size_t>(std::ranges::find(terms_, *last_hit) - terms_.begin());
        last_hit_index_ = index < terms_.size() ? index : std::min(*last_hit_index_, terms_.size() - 1);
    }
}

void TermList::Clear() {
    *this = TermList();
}

void TermList::SortByText(const std::function<std::string(const Term&)>& get_text) {
    std::vector<std::pair<std::string, size_t>> order;
    order.reserve(terms_.size());
    for (size_t i = 0; i < terms_.size(); ++i) order.emplace_back(get_text(terms_[i]), i);
    std::ranges::sort(order);

    Terms sorted;
    sorted.reserve(terms_.size());
    for (const auto& [text, index] : order) sorted.push_back(terms_[index]);
    ReplaceTerms(std::move(sorted));
}

Terms TermList::GetSelectedTerms() const {
    Terms terms;
    for (size_t i = 0; i < terms_.size(); ++i) {
        if (selected_[i]) terms.push_back(terms_[i]);
    }
    return terms;
}

std::optional<size_t> TermList::GetSafeHitIndex(ptrdiff_t index, std::optional<Direction> direction) const {
    const auto count = static_cast<ptrdiff_t>(terms_.size());
    const auto step = static_cast<ptrdiff_t>(direction.value_or(index == 0 ? Direction::DOWN : Direction::UP));
    if (index == -1 || index > count) {
        index = count - 1;
    } else if (index == count || index < -1) {
        index = 0;
    }
    for (ptrdiff_t tried = 0; tried < count; ++tried, index = (index + step + count) % count) {
        if (CanHitIndex(static_cast<size_t>(index))) return index;
    }
    return std::nullopt;
}

void TermList::Hit(bool shift, bool ctrl, std::optional<size_t> index) {
    if (index) index = GetSafeHitIndex(static_cast<ptrdiff_t>(*index));

    if (!index) {
        if (!shift && !ctrl) DeselectAll();
    } else if (shift) {
        const size_t anchor = last_hit_index_.value_or(*index);
        for (size_t i = std::min(anchor, *index); i <= std::max(anchor, *index); ++i) SetSelectedWithParents(i, true);
    } else if (ctrl) {
        SetSelectedWithParents(*index, !IsSelected(*index));
    } else if (!IsSelected(*index)) {
        DeselectAll();
        SetSelectedWithParents(*index, true);
    }
    last_hit_index_ = index;
}

void TermList::SelectAll() {
    for (size_t i = 0; i < terms_.size(); ++i) selected_[i] = CanSelectIndex(i);
}

void TermList::DeselectAll() {
    selected_.assign(terms_.size(), false);
}

bool TermList::CanHitIndex(size_t index) const {
    return CanSelectIndex(index) && !terms_[index].HasType(PREDICATE_TYPE_PARENT);
}

bool TermList::CanSelectIndex(size_t index) const {
    return !terms_[index].HasType(PREDICATE_TYPE_LABEL);
}

void TermList::SetSelectedWithParents(size_t index, bool selected) {
    if (!CanSelectIndex(index)) return;
    do {
        selected_[index++] = selected;
    } while (index < terms_.size() && terms_[index].HasType(PREDICATE_TYPE_PARENT));
}

}  // namespace tarvel::client

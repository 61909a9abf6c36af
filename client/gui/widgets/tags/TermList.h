#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/gui/widgets/tags/Term.h"

namespace tarvel::client {

// The rows of a ListBox and their selection, without a window.
//
// Every term appears once. Label predicates can be neither hit nor selected. Parent predicates cannot be hit; they are
// selected and deselected together with the term above them. A term stays selected for as long as it is in the list,
// wherever it moves.
class TermList {
public:
    enum class Direction { UP = -1, DOWN = 1 };

    size_t size() const { return terms_.size(); }
    bool empty() const { return terms_.empty(); }
    const Terms& GetTerms() const { return terms_; }
    const Term& GetTerm(size_t index) const;  // throws DataMissing outside the list

    void AppendTerms(const Terms& terms);  // a term that is present, or repeated, moves to the end
    void RemoveTerms(const Terms& terms);
    void ReplaceTerms(Terms unique_terms);
    void Clear();
    void SortByText(const std::function<std::string(const Term&)>& get_text);

    bool IsSelected(size_t index) const { return index < selected_.size() && selected_[index]; }
    Terms GetSelectedTerms() const;  // in the order of the rows
    std::optional<size_t> GetLastHitIndex() const { return last_hit_index_; }

    // The nearest row in the direction that can be hit. An index one step off either end wraps around.
    std::optional<size_t> GetSafeHitIndex(ptrdiff_t index, std::optional<Direction> direction = std::nullopt) const;
    // Changes the selection as a click does. No index: the click was below the last row.
    void Hit(bool shift, bool ctrl, std::optional<size_t> index);
    void SelectAll();
    void DeselectAll();

private:
    bool CanHitIndex(size_t index) const;
    bool CanSelectIndex(size_t index) const;
    void SetSelectedWithParents(size_t index, bool selected);

    Terms terms_;
    std::vector<bool> selected_;  // by row
    std::optional<size_t> last_hit_index_;
};

}  // namespace tarvel::client

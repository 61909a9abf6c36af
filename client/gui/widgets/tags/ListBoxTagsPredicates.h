#pragma once

#include "client/gui/widgets/tags/ListBoxTags.h"

namespace tarvel::client {

// A list whose terms are predicates, shown with their counts.
class ListBoxTagsPredicates : public ListBoxTags {
public:
    ListBoxTagsPredicates(wxWindow* parent, GUIContext& context, int height_num_chars = 10);

    Predicates GetPredicates() const;  // in the order of the rows

protected:
    virtual Predicate::TextContext GetTextContext() const;  // how the rows are rendered

    std::string GetTextFromTerm(const Term& term) const override;
    std::string GetSimplifiedTextFromTerm(const Term& term) const override;
    std::vector<std::string> GetAllTagsForClipboard(bool with_counts) const override;
};

}  // namespace tarvel::client

#pragma once

#include "client/gui/widgets/tags/ListBoxTags.h"

namespace tarvel::client {

// A sorted list of tag slices: "" (unnamespaced tags), ":" (namespaced tags), "series:" or a whole tag. Activation and
// the delete keys remove the selected rows and hand them to the callback.
class ListBoxTagsCensorship : public ListBoxTags {
public:
    ListBoxTagsCensorship(wxWindow* parent, GUIContext& context, TagsCallback removed_callback = {});

    std::vector<std::string> GetTags() const;
    void SetTags(const Tags& tags);
    void AddTags(const Tags& tags);
    void RemoveTags(const Tags& tags);
    void EnterTags(const Tags& tags);  // removes those that are present and adds the others

protected:
    void Activate() override;
    void DeleteActivate() override { Activate(); }
    std::optional<std::string> GetNamespaceFromTerm(const Term& term) const override;
    std::string GetTextFromTerm(const Term& term) const override;
    std::string GetSimplifiedTextFromTerm(const Term& term) const override { return std::string(term.GetText()); }

private:
    TagsCallback removed_callback_;
};

}  // namespace tarvel::client

#pragma once

#include "client/gui/widgets/tags/ListBoxTags.h"

namespace tarvel::client {

// A list of plain tags, each followed by what it will display as on the service.
class ListBoxTagsStrings : public ListBoxTags {
public:
    ListBoxTagsStrings(wxWindow* parent, GUIContext& context, ServiceKey service_key = COMBINED_TAG_SERVICE_KEY,
                       bool show_sibling_text = true, bool sort_tags = true);

    Tags GetTags() const { return GetTagsOfTerms(terms_.GetTerms()); }
    // Takes any collection of texts. Its order counts if the list is not sorted.
    template <class Collection = Tags>
    void SetTags(const Collection& tags) {
        terms_.Clear();
        terms_.AppendTerms(ToTerms(tags));
        RecalcTags();
    }
    void SetTagServiceKey(ServiceKey service_key);
    void ForceTagRecalc() override;

protected:
    std::string GetTextFromTerm(const Term& term) const override;
    std::string GetSimplifiedTextFromTerm(const Term& term) const override { return std::string(term.GetText()); }
    void RecalcTags();

private:
    ServiceKey service_key_;
    const bool show_sibling_text_;
    const bool sort_tags_;
};

// The same, editable. Activating or deleting rows removes them. The callback gets the tags that the user, EnterTags or
// RemoveTags removed.
class ListBoxTagsStringsAddRemove : public ListBoxTagsStrings {
public:
    ListBoxTagsStringsAddRemove(wxWindow* parent, GUIContext& context,
                                ServiceKey service_key = COMBINED_TAG_SERVICE_KEY, TagsCallback removed_callback = {},
                                bool show_sibling_text = true);

    void AddTags(const Tags& tags);
    void RemoveTags(const Tags& tags);
    void EnterTags(const Tags& tags);  // removes those that are present and adds the others
    void Clear() { SetTags({}); }

protected:
    void Activate() override { RemoveTags(GetSelectedTags()); }
    void DeleteActivate() override { Activate(); }

private:
    TagsCallback removed_callback_;
};

}  // namespace tarvel::client

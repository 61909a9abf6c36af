#include "client/gui/widgets/tags/ListBoxTagsStrings.h"

#include "client/core/tags/TagDisplay.h"

namespace tarvel::client {

ListBoxTagsStrings::ListBoxTagsStrings(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                       bool show_sibling_text, bool sort_tags)
    : ListBoxTags(parent, context),
      service_key_(std::move(service_key)),
      show_sibling_text_(show_sibling_text),
      sort_tags_(sort_tags) {}

void ListBoxTagsStrings::SetTagServiceKey(ServiceKey service_key) {
    service_key_ = std::move(service_key);
    RecalcTags();
}

void ListBoxTagsStrings::ForceTagRecalc() {
    if (!IsMinimised()) RecalcTags();
}

std::string ListBoxTagsStrings::GetTextFromTerm(const Term& term) const {
    std::string text = RenderTag(term.GetText(), true);
    if (show_sibling_text_) text += GetSiblingText(service_key_, term.GetText());
    return text;
}

void ListBoxTagsStrings::RecalcTags() {
    if (sort_tags_) SortByText();
    DataHasChanged();
}

ListBoxTagsStringsAddRemove::ListBoxTagsStringsAddRemove(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                                         TagsCallback removed_callback, bool show_sibling_text)
    : ListBoxTagsStrings(parent, context, std::move(service_key), show_sibling_text),
      removed_callback_(std::move(removed_callback)) {}

void ListBoxTagsStringsAddRemove::AddTags(const Tags& tags) {
    terms_.AppendTerms(ToTerms(tags));
    RecalcTags();
}

void ListBoxTagsStringsAddRemove::RemoveTags(const Tags& tags) {
    terms_.RemoveTerms(ToTerms(tags));
    DataHasChanged();
    if (removed_callback_ && !tags.empty()) removed_callback_(tags);
}

void ListBoxTagsStringsAddRemove::EnterTags(const Tags& tags) {
    const Tags present = GetTags();
    Tags added, removed;
    for (const std::string& tag : tags) (present.contains(tag) ? removed : added).insert(tag);
    AddTags(added);
    RemoveTags(removed);
}

}  // namespace tarvel::client

#include "client/gui/widgets/tags/ListBoxTagsCensorship.h"

#include "client/core/tags/TagFilter.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

ListBoxTagsCensorship::ListBoxTagsCensorship(wxWindow* parent, GUIContext& context, TagsCallback removed_callback)
    : ListBoxTags(parent, context), removed_callback_(std::move(removed_callback)) {}

std::vector<std::string> ListBoxTagsCensorship::GetTags() const {
    std::vector<std::string> tags;
    for (const Term& term : terms_.GetTerms()) tags.emplace_back(term.GetText());
    return tags;
}

void ListBoxTagsCensorship::SetTags(const Tags& tags) {
    terms_.ReplaceTerms(ToTerms(tags));
    DataHasChanged();
}

void ListBoxTagsCensorship::AddTags(const Tags& tags) {
    Tags all = GetTagsOfTerms(terms_.GetTerms());
    all.insert(tags.begin(), tags.end());
    SetTags(all);
}

void ListBoxTagsCensorship::RemoveTags(const Tags& tags) {
    terms_.RemoveTerms(ToTerms(tags));
    DataHasChanged();
}

void ListBoxTagsCensorship::EnterTags(const Tags& tags) {
    Tags all = GetTagsOfTerms(terms_.GetTerms());
    for (const std::string& tag : tags) {
        if (all.erase(tag) == 0) all.insert(tag);
    }
    SetTags(all);
}

void ListBoxTagsCensorship::Activate() {
    const Tags tags = GetSelectedTags();
    if (tags.empty()) return;
    RemoveTags(tags);
    if (removed_callback_) removed_callback_(tags);
}

std::optional<std::string> ListBoxTagsCensorship::GetNamespaceFromTerm(const Term& term) const {
    if (term.GetText() == ":") return std::nullopt;
    return SplitTag(term.GetText()).first;
}

std::string ListBoxTagsCensorship::GetTextFromTerm(const Term& term) const {
    return ConvertTagSliceToString(term.GetText());
}

}  // namespace tarvel::client

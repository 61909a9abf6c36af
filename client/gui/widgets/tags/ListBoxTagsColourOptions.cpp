#include "client/gui/widgets/tags/ListBoxTagsColourOptions.h"

#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

namespace {

// The term of a namespace is its name followed by a colon. The empty text stands for the default colour.
Term ToTerm(const std::optional<std::string>& tag_namespace) {
    return Term(tag_namespace ? *tag_namespace + ":" : std::string());
}

}  // namespace

ListBoxTagsColourOptions::ListBoxTagsColourOptions(wxWindow* parent, GUIContext& context,
                                                   NamespaceColours initial_namespace_colours)
    : ListBoxTags(parent, context), colours_(std::move(initial_namespace_colours)) {
    can_spawn_new_windows_ = false;
    ShowColours();
}

void ListBoxTagsColourOptions::SetNamespaceColour(const std::optional<std::string>& tag_namespace, Colour colour) {
    colours_[tag_namespace] = {colour.red, colour.green, colour.blue};
    ShowColours();
}

ListBoxTagsColourOptions::NamespaceColours ListBoxTagsColourOptions::GetSelectedNamespaceColours() const {
    NamespaceColours selected;
    for (const Term& term : terms_.GetSelectedTerms()) selected.insert(*colours_.find(GetNamespaceFromTerm(term)));
    return selected;
}

void ListBoxTagsColourOptions::Activate() {
    const NamespaceColours selected = GetSelectedNamespaceColours();
    if (selected.empty() || !Confirm(this, "Delete all selected colours?")) return;
    for (const auto& [tag_namespace, colour] : selected) {
        if (tag_namespace && !tag_namespace->empty()) colours_.erase(tag_namespace);
    }
    ShowColours();
}

std::optional<std::string> ListBoxTagsColourOptions::GetNamespaceFromTerm(const Term& term) const {
    const std::string_view text = term.GetText();
    if (text.empty()) return std::nullopt;
    return std::string(text.substr(0, text.size() - 1));
}

Colour ListBoxTagsColourOptions::GetNamespaceColour(const std::optional<std::string>& tag_namespace) const {
    const auto [red, green, blue] = colours_.at(tag_namespace);
    return {red, green, blue};
}

std::string ListBoxTagsColourOptions::GetTextFromTerm(const Term& term) const {
    const auto tag_namespace = GetNamespaceFromTerm(term);
    if (!tag_namespace) return "default namespace:tag";
    return tag_namespace->empty() ? "unnamespaced tag" : *tag_namespace + ":tag";
}

void ListBoxTagsColourOptions::ShowColours() {
    Terms terms;
    for (const auto& [tag_namespace, colour] : colours_) terms.push_back(ToTerm(tag_namespace));
    terms_.ReplaceTerms(std::move(terms));
    SortByText();
    DataHasChanged();
}

}  // namespace tarvel::client

#include "client/gui/manage/tags/SuggestionLists.h"

#include <algorithm>

#include "client/core/options/ClientOptions.h"

namespace tarvel::client {

namespace {

void SetSuggestionsWidth(wxWindow& list, const ClientOptions& options) {
    const int64_t width = std::clamp<int64_t>(options.GetInteger("suggested_tags_width"), 20, 65535);
    list.SetMinSize({static_cast<int>(width), list.GetMinHeight()});
}

}  // namespace

void FocusSuggestions(ListBox& list) {
    if (list.HasValues() && list.GetTermList().GetSelectedTerms().empty()) list.Hit(false, false, 0);
    list.SetFocus();
}

ListBoxTagsSuggestionsFavourites::ListBoxTagsSuggestionsFavourites(wxWindow* parent, GUIContext& context,
                                                                   const ServiceKey& service_key,
                                                                   SuggestionCallback on_activate, bool sort_tags)
    : ListBoxTagsStrings(parent, context, service_key, true, sort_tags), on_activate_(std::move(on_activate)) {
    SetSuggestionsWidth(*this, context.options());
}

ListBoxTagsSuggestionsRelated::ListBoxTagsSuggestionsRelated(wxWindow* parent, GUIContext& context,
                                                             SuggestionCallback on_activate)
    : ListBoxTagsPredicates(parent, context), on_activate_(std::move(on_activate)) {
    has_counts_ = false;
    SetSuggestionsWidth(*this, context.options());
}

void ListBoxTagsSuggestionsRelated::SetPredicates(const Predicates& predicates) {
    terms_.Clear();
    terms_.AppendTerms(ToTerms(predicates));
    DataHasChanged();
}

}  // namespace tarvel::client

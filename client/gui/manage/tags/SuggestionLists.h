#pragma once

#include "client/gui/manage/tags/MappingsEditor.h"
#include "client/gui/widgets/tags/ListBoxTagsPredicates.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"

// The two kinds of lists that offer tags in "manage tags". GUI thread only.
namespace tarvel::client {

using SuggestionCallback = std::function<void(const std::set<std::string>&, TagEntryMode)>;

// Gives the list the focus, with its first row selected unless another one is.
void FocusSuggestions(ListBox& list);

// Plain tags: favourites, recent tags and the results of scripts.
class ListBoxTagsSuggestionsFavourites : public ListBoxTagsStrings {
public:
    ListBoxTagsSuggestionsFavourites(wxWindow* parent, GUIContext& context, const ServiceKey& service_key,
                                     SuggestionCallback on_activate, bool sort_tags = true);

    void ActivateAll() { on_activate_(GetTags(), TagEntryMode::ONLY_ADD); }

private:
    void Activate() override { on_activate_(GetSelectedTags(), TagEntryMode::ADD_OR_REMOVE); }

    const SuggestionCallback on_activate_;
};

// Tag predicates in their given order, without counts.
class ListBoxTagsSuggestionsRelated : public ListBoxTagsPredicates {
public:
    ListBoxTagsSuggestionsRelated(wxWindow* parent, GUIContext& context, SuggestionCallback on_activate);

    void SetPredicates(const Predicates& predicates);

private:
    void Activate() override { on_activate_(GetSelectedTags(), TagEntryMode::ADD_OR_REMOVE); }
    Predicate::TextContext GetTextContext() const override { return MakeTextContext(context_, false); }

    const SuggestionCallback on_activate_;
};

}  // namespace tarvel::client

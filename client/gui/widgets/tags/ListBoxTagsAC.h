#pragma once

#include "client/gui/widgets/tags/ListBoxTagsPredicates.h"

namespace tarvel::client {

// The results or favourites of an autocomplete. Activating rows hands them to the callback, without parent rows and
// after FleshOutPredicates.
class ListBoxTagsAC : public ListBoxTagsPredicates {
public:
    using Callback = std::function<void(Predicates predicates, bool shift_down)>;

    ListBoxTagsAC(wxWindow* parent, GUIContext& context, Callback callback, ServiceKey service_key,
                  int height_num_chars);

    // Both select the row that the user most likely means. The same predicates with the same counts change nothing.
    void SetPredicates(const Predicates& predicates);
    void SetTerms(Terms terms);  // predicates, each once
    void SetTagService(ServiceKey service_key);
    void Choose(Predicates predicates, bool shift_down);  // as if they were rows that the user activates

protected:
    void Activate() override;

    ServiceKey service_key_;

private:
    size_t GetRowToSelect() const;

    const Callback callback_;
};

// For searching: tags are rendered for the user, and an OR predicate shows as under construction.
class ListBoxTagsACRead : public ListBoxTagsAC {
public:
    ListBoxTagsACRead(wxWindow* parent, GUIContext& context, Callback callback, ServiceKey service_key,
                      int height_num_chars);

protected:
    Predicate::TextContext GetTextContext() const override;
};

// For entering tags: each tag says what it will display as.
class ListBoxTagsACWrite : public ListBoxTagsAC {
public:
    using ListBoxTagsAC::ListBoxTagsAC;

protected:
    Predicate::TextContext GetTextContext() const override;
};

}  // namespace tarvel::client

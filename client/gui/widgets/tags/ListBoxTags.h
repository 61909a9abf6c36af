#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "client/gui/widgets/tags/ListBox.h"
#include "client/gui/widgets/tags/TagListMenu.h"
#include "client/gui/widgets/tags/TagListTopics.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// What all lists of tags and predicates share: namespace colours, the background colour of the options, the right-click
// menu, copying, and opening search pages.
class ListBoxTags : public ListBox {
public:
    using Tags = std::set<std::string>;
    using TagsCallback = std::function<void(const Tags&)>;

    ListBoxTags(wxWindow* parent, GUIContext& context, int height_num_chars = 10);

    Tags GetSelectedTags() const;  // the selected plain texts, and the values of selected inclusive tag predicates

    // Called when siblings or the display of tags have changed.
    virtual void ForceTagRecalc() { Refresh(); }

    std::vector<TagListMenuItem> GetMenuItems() const;  // for the current selection
    void ProcessMenuCommand(TagListCommand command);

protected:
    // No value: the colour of namespaces that have none of their own.
    virtual std::optional<std::string> GetNamespaceFromTerm(const Term& term) const;
    virtual Colour GetNamespaceColour(const std::optional<std::string>& tag_namespace) const;
    virtual std::vector<std::string> GetAllTagsForClipboard(bool with_counts) const;
    virtual void ProcessMenuPredicateEvent(const Predicates& /*predicates*/, EnterMode /*mode*/) {}
    std::vector<TextAndColour> GetTextsAndColours(size_t row) const override;

    static Predicate::TextContext MakeTextContext(GUIContext& context, bool with_count = true);
    Predicates GetSelectedPredicates() const;  // tag predicates for plain texts
    // " (will display as …)", or nothing if the tag has no sibling.
    std::string GetSiblingText(const ServiceKey& service_key, std::string_view tag) const;
    bool IsMinimised();

    GUIContext& context_;
    WindowTasks tasks_{this};

    bool ors_are_under_construction_ = false;
    bool has_counts_ = false;
    bool can_spawn_new_windows_ = true;
    std::function<Predicates()> get_current_predicates_;  // of the search that the menu can change; may be empty
    std::optional<Bytes> page_key_;                       // of the page whose files the menu can select

private:
    void NewSearchPages(bool one_for_each);
    void CopySelectedTerms(bool subtags_only);
    void UpdateBackgroundColour();
    void ShowMenu();
};

}  // namespace tarvel::client

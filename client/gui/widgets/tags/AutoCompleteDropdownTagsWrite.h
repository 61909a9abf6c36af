#pragma once

#include <functional>
#include <set>
#include <string>

#include "client/gui/widgets/tags/AutoCompleteDropdownTags.h"

namespace tarvel::client {

struct AutoCompleteWriteOptions {
    std::string spoken_name = "tags";  // tells a screen reader's user what the box is for
    bool expand_parents = false;       // list the parents of each result below it
    bool typed_tag_first = false;      // Enter takes the typed tag, not its sibling
    bool show_paste_button = false;
    std::function<void()> on_null_entry = {};  // Enter in the empty box
    // Takes several lines that are pasted into the box. Without it, they are entered as if typed.
    std::function<void(const std::vector<std::string>&)> on_paste_lines = {};
    std::function<void(const ServiceKey&)> on_tag_service_changed = {};
};

// The box through which tags are entered. It hands the chosen tags to the callback:
//
//     new AutoCompleteDropdownTagsWrite(this, context, [this](const auto& tags) { AddTags(tags); },
//                                       LOCAL_FILE_SERVICE_KEY, service_key, {.expand_parents = true});
class AutoCompleteDropdownTagsWrite final : public AutoCompleteDropdownTags {
public:
    using ChosenTagsCallback = std::function<void(const std::set<std::string>&)>;

    // The file domain is only a suggestion: a local tag service always counts the local files, and a repository counts
    // all known files if the option "show_all_tags_in_autocomplete" is on.
    AutoCompleteDropdownTagsWrite(wxWindow* parent, GUIContext& context, ChosenTagsCallback on_chosen_tags,
                                  const ServiceKey& file_service_key, const ServiceKey& tag_service_key,
                                  AutoCompleteWriteOptions options = {});

    void SetExpandParents(bool expand_parents) { options_.expand_parents = expand_parents; }

private:
    void DoBroadcastChoices(Predicates predicates, bool shift_down) override;
    Fetch MakeResultsFetch(JobKeyPtr job_key) override;
    bool ShouldTakeResponsibilityForEnter() const override;
    void TakeResponsibilityForEnter(bool shift_down) override;
    void EnterPastedLines(const std::vector<std::string>& lines) override;
    void TagServiceChanged() override;
    Predicates GetFavouritePredicates() const override;

    AutocompleteEntry ParseSearchText() const;
    void Paste();

    const ChosenTagsCallback on_chosen_tags_;
    AutoCompleteWriteOptions options_;
};

}  // namespace tarvel::client

#pragma once

#include <memory>

#include "client/gui/manage/tags/ServiceNotebook.h"
#include "client/gui/manage/tags/TagPairsEditor.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class AutoCompleteDropdownTagsWrite;
class BetterListCtrlPanel;
class BetterStaticText;
class CheckBox;
template <class Data>
class ListFiller;
class ListBoxTagsStringsAddRemove;

// One service in "manage tag siblings" or "manage tag parents": the list of pairs, and below it the tags that were
// entered for the left and the right side of new pairs. GUI thread only.
class TagPairsPage : public ServicePage, private TagPairsQuestions {
public:
    using Tags = std::set<std::string>;

    // The content type is siblings or parents. The tags are entered on the left once the pairs have loaded.
    TagPairsPage(wxWindow* parent, GUIContext& context, KnownService service, ContentType content_type,
                 const Tags& tags);
    ~TagPairsPage() override;

    bool IsLoaded() const { return loaded_; }
    void SetTagBoxFocus() override;

    // Both toggle the tags on their side and take them off the other one. Siblings have one tag on the right, which is
    // replaced.
    void EnterLeft(const Tags& tags);
    void EnterRight(const Tags& tags);
    bool HasUncommittedPair() const;

    std::vector<ContentUpdate> GetContentUpdates() const { return editor_->GetContentUpdates(); }
    void DropChanges();

private:
    void Tell(const std::string& message) override;
    bool Choose(const std::string& message, const std::string& yes_label, EnterKey enter_key) override;
    std::optional<std::string> AskReason(const std::string& message,
                                         const std::vector<std::string>& suggestions) override;

    BetterListCtrlPanel* MakeList();
    wxSizer* MakeEntryControls();
    ListRow GetRow(const TagPair& pair) const;
    void Load(const Tags& tags);

    Tags GetRightTags() const;
    void ClearRightTags();
    void UpdateList();
    void ShowAllPairs();
    void ListAllPairs();
    void AddEnteredPairs();
    void EnterSelectedPairs();

    void ImportFromClipboard(bool add_only);
    void ImportFromFile(bool add_only);
    void ExportToFile();

    GUIContext& context_;
    const bool siblings_;
    const std::string plural_;  // "siblings" or "parents"
    std::unique_ptr<TagPairsEditor> editor_;
    bool loaded_ = false;
    Tags left_tags_;                      // those of left_list_
    std::optional<std::string> new_tag_;  // siblings only
    // While all pairs are shown: those whose rows may have a prefix or a note.
    std::optional<std::vector<TagPair>> marked_pairs_;

    BetterStaticText *status_, *count_;
    CheckBox* show_all_;
    BetterListCtrlPanel* list_panel_;
    BetterListCtrl<TagPair>* list_;
    std::unique_ptr<ListFiller<TagPair>> filler_;
    ListBoxTagsStringsAddRemove* left_list_;
    ListBoxTagsStringsAddRemove* parents_list_ = nullptr;  // parents only
    BetterStaticText* new_tag_label_ = nullptr;            // siblings only
    AutoCompleteDropdownTagsWrite *left_input_, *right_input_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client

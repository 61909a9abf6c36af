#pragma once

#include <map>

#include "client/gui/manage/tags/MappingsEditor.h"
#include "client/gui/manage/tags/ServiceNotebook.h"
#include "client/gui/widgets/controls/MenuButtons.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class AutoCompleteDropdownTagsWrite;
class ListBoxTagsSelectionTagsDialog;
class SuggestedTagsPanel;

// One tag service in a ManageTagsPanel: it asks the user what MappingsEditor needs to know, and either keeps the
// updates for the dialog's OK or writes them at once. GUI thread only.
class ManageTagsPage : public ServicePage {
public:
    using Tags = std::set<std::string>;
    using Group = std::vector<ContentUpdate>;  // what one action of the user changed

    // The files are the panel's copies. `ok` closes the panel's window.
    ManageTagsPage(wxWindow* parent, GUIContext& context, const ServiceKey& file_service_key, KnownService service,
                   const std::vector<MediaPtr>& files, bool immediate_commit, std::function<void()> ok);

    void SetMedia(const std::vector<MediaPtr>& files);  // none while the viewer shows no file
    void SetTagBoxFocus() override;
    void CleanBeforeDestroy();

    // Each asks which action is meant if there are several. AddTags removes nothing if the options forbid it.
    void EnterTags(const Tags& tags, TagEntryMode mode = TagEntryMode::ADD_OR_REMOVE);
    void AddTags(const Tags& tags, TagEntryMode mode = TagEntryMode::ADD_OR_REMOVE);
    void RemoveTags(const Tags& tags);

    // Gives the entered tags the parents that were made since then. Called before the dialog writes its changes.
    void AddNewParents();
    const std::vector<Group>& GetGroupsOfContentUpdates() const { return groups_; }
    bool HasChanges() const { return !groups_.empty(); }
    void DropChanges() { groups_.clear(); }
    // Makes recent tags of those that were entered and not taken back. Called when the dialog writes its changes.
    void SaveRecentTags();

private:
    MenuItems GetSiblingsAndParentsItems();
    MenuItems GetCogItems();
    bool ProcessApplicationCommand(const ApplicationCommand& command);
    void ProcessContentUpdates(const ServiceKeysToContentUpdates& updates);

    bool TellIfNothingToEdit();
    std::optional<std::string> AskPetitionReason(const TagEntryChoice& choice);
    void PushRecentTags(std::vector<std::string> tags);
    void Commit(Group group);
    void ShowTags();

    void RemoveSelectedOrAllTags();
    void Copy();
    void Paste(const std::vector<std::string>& lines);
    void DoSiblingsAndParents(const ServiceKey& rules_service_key);
    void MigrateTags();

    GUIContext& context_;
    const bool immediate_commit_;
    const std::function<void()> ok_;
    MappingsEditor editor_;
    std::vector<Group> groups_;                                  // none is empty
    std::map<std::string, std::vector<TagText>> known_parents_;  // of the tags in the groups, when they were entered
    std::vector<std::string> recent_tags_;                       // entered in the dialog, the newest last
    bool show_deleted_ = false;

    ListBoxTagsSelectionTagsDialog* tags_box_;
    AutoCompleteDropdownTagsWrite* add_tag_box_;
    SuggestedTagsPanel* suggested_tags_;
    WindowTasks tasks_{this};
    ShortcutsHandler shortcuts_{
        this, {"main_gui"}, [this](auto& command) { return ProcessApplicationCommand(command); }};
};

}  // namespace tarvel::client

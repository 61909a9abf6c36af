#pragma once

#include <string_view>
#include <vector>

#include "client/gui/pages/thumbnails/RemoteFileFacts.h"

class wxMenu;

namespace tarvel::client {

class GUIContext;
class MediaPanel;
class MediaPanelActions;
class ThumbnailList;
struct FileDuplicateInfo;

// Builds the right-click menu of a thumbnail grid from its selection. The menu outlives this object, so the callbacks
// of its items capture the panel, never `this`. GUI thread only.
class ThumbnailMenu {
public:
    ThumbnailMenu(MediaPanel& panel, GUIContext& context);

    wxMenu* Build();  // for ShowPopupMenu

private:
    void AddSelectionInfo(wxMenu* menu);
    void AddSelectMenu(wxMenu* menu);
    void AddFileDomainItems(wxMenu* menu);
    void AddRemoveMenu(wxMenu* menu);
    void AddInboxAndTrashItems(wxMenu* menu);
    void AddManageMenu(wxMenu* menu);
    void AddRemoteServicesMenu(wxMenu* menu);
    void AddOpenMenu(wxMenu* menu);
    void AddShareMenu(wxMenu* menu);
    void AddCopyMenu(wxMenu* menu);

    // In ThumbnailMenuRelationships.cpp.
    void AddFileRelationshipsMenu(wxMenu* menu);
    void AddViewRelationsMenu(wxMenu* menu, const FileDuplicateInfo& info);
    void AddSetRelationshipItems(wxMenu* menu, const FileDuplicateInfo& info);
    void AddSelectionRelationshipItems(wxMenu* menu);

    // An item that runs a simple command of the panel, if the panel has that command.
    void AddCommand(wxMenu* menu, std::string_view label, std::string_view description, std::string command);
    const char* Phrase(const char* one, const char* several) const { return multiple_selected_ ? several : one; }

    MediaPanel& panel_;
    GUIContext& context_;
    ThumbnailList& list_;
    MediaPanelActions& actions_;
    const std::vector<MediaPtr> selected_;
    const std::vector<MediaResultPtr> selected_files_;
    const MediaResultPtr focused_;  // null without a focus
    const bool multiple_selected_;
    const bool advanced_mode_;
    const bool selection_has_local_;
    const int64_t num_files_;
    const int64_t num_inbox_;
    const RemoteFileFacts remote_;
};

}  // namespace tarvel::client

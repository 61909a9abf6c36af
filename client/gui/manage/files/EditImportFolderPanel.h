#pragma once

#include "client/downloader/importers/ImportFolder.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class CheckBox;
class FileImportOptionsButton;
class OptionsPanelMimes;
class PathCtrl;
class TagImportOptionsButton;
class TextCtrl;
class TimeDeltaButton;

// Edits one import folder. Its value is a copy with the new settings, which takes over the folder's queue.
class EditImportFolderPanel : public EditPanel<std::shared_ptr<ImportFolder>> {
public:
    EditImportFolderPanel(wxWindow* parent, GUIContext& context, const ImportFolder& folder);

    Value GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    using Settings = ImportFolder::Settings;
    using ServiceTagging = std::pair<ServiceKey, FilenameTaggingOptions>;
    struct ActionControls {
        BetterChoice<ImportFolderAction>* action;
        PathCtrl* location;
    };

    wxWindow* MakeFolderBox(const Settings& settings);
    wxWindow* MakeFileBox(const Settings& settings);
    wxSizer* MakeActionRow(wxWindow* box, const Settings& settings, ImportStatus status);
    wxWindow* MakeTagBox(const Settings& settings);
    void UpdateEnabledControls();

    void AddFilenameTagging();
    std::optional<ServiceTagging> EditFilenameTagging(const ServiceTagging& entry);

    Settings ReadSettings() const;
    void CheckFolders(const ImportFolder& folder);

    GUIContext& context_;
    ImportFolder folder_;

    TextCtrl* name_;
    PathCtrl* path_;
    CheckBox* paused_;
    CheckBox* check_regularly_;
    TimeDeltaButton* period_;
    CheckBox* check_now_;
    CheckBox* show_working_popup_;
    CheckBox* publish_to_popup_button_;
    CheckBox* publish_to_page_;
    OptionsPanelMimes* mimes_;
    std::map<ImportStatus, ActionControls> actions_;
    FileImportOptionsButton* file_import_options_;
    TagImportOptionsButton* tag_import_options_;
    BetterListCtrl<ServiceTagging, &ServiceTagging::first>* filename_tagging_;
};

}  // namespace tarvel::client

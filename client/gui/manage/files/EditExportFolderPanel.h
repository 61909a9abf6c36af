#pragma once

#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/Panels.h"
#include "client/gui/widgets/base/WindowTasks.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/export/ExportSafety.h"

namespace tarvel::client {

class AutoCompleteDropdownTagsRead;
class CheckBox;
class ListBoxTagsActiveSearchPredicates;
class PathCtrl;
class TextCtrl;
class TimeDeltaButton;

// Edits one export folder. Its value is a new one.
class EditExportFolderPanel : public EditPanel<std::shared_ptr<ExportFolder>> {
public:
    // `others` are the other folders of the list.
    EditExportFolderPanel(wxWindow* parent, GUIContext& context, const ExportFolder& folder, ExportFolders others,
                          std::vector<ImportPlaces> imports);

    bool CanOK() override;
    Value GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    using Place = std::pair<std::filesystem::path, ExportFolderType>;

    wxWindow* MakeLocationBox(const ExportFolder& folder);
    wxWindow* MakeTypeBox(const ExportFolder::Settings& settings);
    wxWindow* MakeQueryBox(const FileSearchContext& search);
    wxWindow* MakePeriodBox(const ExportFolder::Settings& settings);
    wxWindow* MakeFilenamesBox(const std::string& phrase);

    void UpdateDeleteBox();
    void ConfirmFolder(const std::shared_ptr<ExportFolder>& folder);
    void Create(const std::filesystem::path& path);
    void Mark(const Place& place, bool is_new);
    ExportFolder::Settings ReadSettings() const;

    GUIContext& context_;
    const ExportFolders others_;
    const std::vector<ImportPlaces> imports_;
    const ExportFolder::Settings original_;
    std::vector<Bytes> marker_ids_;
    std::optional<Place> confirmed_;  // the user knows what it will delete there

    TextCtrl* name_;
    PathCtrl* path_;
    BetterChoice<ExportFolderType>* type_;
    CheckBox* delete_after_export_;
    ListBoxTagsActiveSearchPredicates* predicates_;
    AutoCompleteDropdownTagsRead* search_box_;
    TimeDeltaButton* period_;
    CheckBox* run_regularly_;
    CheckBox* paused_;
    CheckBox* run_now_;
    TextCtrl* phrase_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client

#pragma once

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/media/export/ExportFolder.h"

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
    // `others` are the claims of the other folders in the list.
    EditExportFolderPanel(wxWindow* parent, GUIContext& context, const ExportFolder& folder, Claims others);

    bool CanOK() override;
    Value GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    wxWindow* MakeLocationBox(const ExportFolder& folder);
    wxWindow* MakeTypeBox(const ExportFolder::Settings& settings);
    wxWindow* MakeQueryBox(const FileSearchContext& search);
    wxWindow* MakePeriodBox(const ExportFolder::Settings& settings);
    wxWindow* MakeFilenamesBox(const std::string& phrase);

    void UpdateDeleteBox();
    void CheckPlace(const std::shared_ptr<const ExportFolder>& folder);
    ExportFolder::Settings ReadSettings() const;

    GUIContext& context_;
    const Claims others_;
    const ExportFolder::Settings original_;
    std::vector<Bytes> marker_ids_;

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
};

}  // namespace tarvel::client

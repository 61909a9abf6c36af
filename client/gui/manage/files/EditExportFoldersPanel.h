#pragma once

#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/media/export/ExportFolder.h"

namespace tarvel::client {

// Edits the list of export folders, whose names it keeps unique.
class EditExportFoldersPanel : public EditPanel<std::vector<std::shared_ptr<ExportFolder>>> {
public:
    EditExportFoldersPanel(wxWindow* parent, GUIContext& context, const Value& folders);

    Value GetValue() override;

private:
    using FolderPtr = std::shared_ptr<ExportFolder>;

    void Add();
    FolderPtr Edit(const FolderPtr& folder);  // null on cancel

    GUIContext& context_;
    BetterListCtrl<FolderPtr>* list_;
};

}  // namespace tarvel::client

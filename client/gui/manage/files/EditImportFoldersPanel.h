#pragma once

#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class ImportFolder;

// Edits the list of import folders, whose names it keeps unique.
class EditImportFoldersPanel : public EditPanel<std::vector<std::shared_ptr<ImportFolder>>> {
public:
    EditImportFoldersPanel(wxWindow* parent, GUIContext& context, const Value& folders);

    Value GetValue() override;

protected:
    std::string DescribeValue() override { return list_->HasExactly(original_) ? "" : "changed"; }

private:
    using FolderPtr = std::shared_ptr<ImportFolder>;

    void Add();
    FolderPtr Edit(const FolderPtr& folder);  // null on cancel

    GUIContext& context_;
    const Value original_;
    BetterListCtrl<FolderPtr>* list_;
};

}  // namespace tarvel::client

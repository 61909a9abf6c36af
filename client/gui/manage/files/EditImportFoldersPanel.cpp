#include "client/gui/manage/files/EditImportFoldersPanel.h"

#include "client/gui/manage/files/EditImportFolderPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

ListRow GetRow(const std::shared_ptr<ImportFolder>& folder) {
    const auto [name, path, paused, check_regularly, period] = folder->ToListBoxTuple();
    return {name,
            path.string(),
            {paused ? "yes" : "", paused},
            {check_regularly ? TimeDeltaToPrettyTimeDelta(period) : "not checking regularly", period}};
}

}  // namespace

EditImportFoldersPanel::EditImportFoldersPanel(wxWindow* parent, GUIContext& context, const Value& folders)
    : EditPanel(parent), context_(context), original_(folders) {
    auto* intro = new BetterStaticText(
        this, "Here you can set the client to regularly check certain folders for new and changed files to import.");
    auto* warning = WrappedText(this,
                                "WARNING: Import folders check (and potentially move/delete!) the contents of all "
                                "subdirectories as well as the base directory!",
                                700);
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<FolderPtr>(list_layout::import_folders, GetRow);
    list_->UseSimpleDelete();
    auto* add = panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton([this] { list_->EditSelected([this](const FolderPtr& folder) { return Edit(folder); }); });
    panel->AddDeleteButton();
    list_->SetData(folders);
    if (folders.empty()) SetFocusLater(add);
    SetSizer(Column({intro, WithColour(warning, COLOUR_RED), Grow(panel)}));
}

EditImportFoldersPanel::Value EditImportFoldersPanel::GetValue() {
    return list_->GetData();
}

void EditImportFoldersPanel::Add() {
    if (FolderPtr folder = Edit(std::make_shared<ImportFolder>("import folder"))) {
        list_->AddData(folder);
        list_->Sort();
    }
}

EditImportFoldersPanel::FolderPtr EditImportFoldersPanel::Edit(const FolderPtr& folder) {
    FolderPtr edited = EditObjectInDialog<EditImportFolderPanel>(this, "edit import folder", folder, context_);
    if (edited) edited->SetNonDupeName(list_->GetNames(folder));
    return edited;
}

}  // namespace tarvel::client

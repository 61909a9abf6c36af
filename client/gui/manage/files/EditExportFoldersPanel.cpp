#include "client/gui/manage/files/EditExportFoldersPanel.h"

#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/files/EditExportFolderPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

ListRow GetRow(GUIContext& context, const ExportFolder& folder) {
    const ExportFolder::Settings& settings = folder.ToTuple();

    std::string type = settings.export_type == EXPORT_FOLDER_TYPE_SYNCHRONISE ? "synchronise" : "regular";
    if (settings.delete_from_client_after_export) type += " and deleting from the client!";

    Predicate::TextContext text_context;
    text_context.services = &context.services();
    text_context.with_count = false;
    std::vector<std::string> predicates;
    for (const auto& predicate : settings.file_search_context->GetPredicates()) {
        predicates.push_back(predicate.ToString(text_context));
    }

    std::string period = settings.run_regularly ? TimeDeltaToPrettyTimeDelta(settings.period) : "not running regularly";
    if (settings.run_now) period += " (running after dialog ok)";

    return {folder.GetName(),
            settings.path.string(),
            type,
            JoinTexts(predicates, ", "),
            {settings.paused ? "yes" : "", settings.paused},
            {period, settings.period},
            settings.phrase};
}

}  // namespace

EditExportFoldersPanel::EditExportFoldersPanel(wxWindow* parent, GUIContext& context, const Value& folders)
    : EditPanel(parent), context_(context) {
    auto* intro = new BetterStaticText(
        this, "Here you can set the client to regularly export a certain query to a particular location.");
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<FolderPtr>(list_layout::export_folders,
                                       [this](const FolderPtr& folder) { return GetRow(context_, *folder); });
    list_->UseSimpleDelete();
    auto* add = panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton([this] { list_->EditSelected([this](const FolderPtr& folder) { return Edit(folder); }); });
    panel->AddDeleteButton();
    list_->SetData(folders);
    if (folders.empty()) SetFocusLater(add);
    SetSizer(Column({intro, Grow(panel)}));
}

EditExportFoldersPanel::Value EditExportFoldersPanel::GetValue() {
    return list_->GetData();
}

void EditExportFoldersPanel::Add() {
    const ExportFolder::Settings settings{.period = 900, .phrase = context_.options().GetString("export_phrase")};
    if (FolderPtr folder = Edit(std::make_shared<ExportFolder>("export folder", settings))) {
        list_->AddData(folder);
        list_->Sort();
    }
}

EditExportFoldersPanel::FolderPtr EditExportFoldersPanel::Edit(const FolderPtr& folder) {
    Claims others;
    for (const FolderPtr& other : list_->GetData()) {
        if (other != folder) std::ranges::move(other->GetClaims(), std::back_inserter(others));
    }
    FolderPtr edited =
        EditInDialog<EditExportFolderPanel>(this, "edit export folder", context_, *folder, others).value_or(nullptr);
    if (edited) edited->SetNonDupeName(list_->GetNames(folder));
    return edited;
}

}  // namespace tarvel::client

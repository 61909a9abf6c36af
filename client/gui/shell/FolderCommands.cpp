#include "client/gui/shell/FolderCommands.h"

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/gui/manage/files/EditExportFoldersPanel.h"
#include "client/gui/manage/files/EditImportFoldersPanel.h"
#include "client/gui/shell/DelayedDialogs.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/base/Dialogs.h"
#include "client/media/export/ExportFolder.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

template <class Folder>
std::vector<std::shared_ptr<Folder>> ReadFolders(TarvelDB& db, const std::optional<std::string>& name = std::nullopt) {
    std::vector<std::shared_ptr<Folder>> folders;
    for (const SerialisablePtr& object :
         db.Read(action::serialisable_named, Folder::SERIALISABLE_TYPE, name, std::nullopt)) {
        folders.push_back(ExpectSerialisable<Folder>(object));
    }
    return folders;
}

template <class Folder>
void MarkFolders(GUIContext& context, std::optional<std::string> name, void (Folder::*mark)(), const Topic<>& notice) {
    context.workers().CallToThread("mark folders", [&context, name = std::move(name), mark, &notice] {
        for (const auto& folder : ReadFolders<Folder>(context.db(), name)) {
            std::invoke(mark, *folder);
            context.db().WriteSynchronous(action::write_serialisable, StoredObject::From(*folder));
        }
        context.publisher().pub(notice);
    });
}

template <class Folder, class Panel>
void ManageFolders(FrameGUI& frame, const EditedDaemon& daemon, const char* title) {
    RunDelayedDialog(frame, daemon, [&frame, &context = frame.context(), title](const WindowToken& window) {
        const auto edited = context.gui_thread().CallBlocking(
            window, [&frame, &context, title, folders = ReadFolders<Folder>(context.db())] {
                return EditInDialog<Panel>(&frame, title, context, folders);
            });
        if (!edited) return;
        std::vector<StoredObject> objects;
        for (const auto& folder : *edited) objects.push_back(StoredObject::From(*folder));
        context.db().WriteSynchronous(action::serialisables_overwrite, std::vector<int>{Folder::SERIALISABLE_TYPE},
                                      std::move(objects));
    });
}

}  // namespace

void CheckImportFolder(FrameGUI& frame, std::optional<std::string> name) {
    if (frame.context().legacy_options().Load()->pause_import_folders_sync) {
        ShowText("Import folders are currently paused under the 'file' menu. Please unpause them and try this again.");
    }
    MarkFolders(frame.context(), std::move(name), &ImportFolder::CheckNow, topic::notify_new_import_folders);
}

void RunExportFolder(FrameGUI& frame, std::optional<std::string> name) {
    if (frame.context().legacy_options().Load()->pause_export_folders_sync) {
        ShowText("Export folders are currently paused under the 'file' menu. Please unpause them and try this again.");
    }
    MarkFolders(frame.context(), std::move(name), &ExportFolder::RunNow, topic::notify_new_export_folders);
}

void ManageImportFolders(FrameGUI& frame) {
    ManageFolders<ImportFolder, EditImportFoldersPanel>(
        frame,
        {DaemonHold::IMPORT_FOLDERS, TG::import_folders_running, "Waiting for import folders to finish.",
         topic::notify_new_import_folders},
        "edit import folders");
}

void ManageExportFolders(FrameGUI& frame) {
    ManageFolders<ExportFolder, EditExportFoldersPanel>(
        frame,
        {DaemonHold::EXPORT_FOLDERS, TG::export_folders_running, "Waiting for export folders to finish.",
         topic::notify_new_export_folders},
        "edit export folders");
}

}  // namespace tarvel::client

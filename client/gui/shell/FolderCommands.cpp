#include "client/gui/shell/FolderCommands.h"

#include <fmt/format.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/gui/manage/files/EditExportFoldersPanel.h"
#include "client/gui/manage/files/EditImportFoldersPanel.h"
#include "client/gui/shell/DelayedDialogs.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/media/export/ExportFolder.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/database/TarvelDB.h"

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

const EditedDaemon IMPORT_FOLDERS = {DaemonHold::IMPORT_FOLDERS, TG::import_folders_running,
                                     "Waiting for import folders to finish.", topic::notify_new_import_folders};
const EditedDaemon EXPORT_FOLDERS = {DaemonHold::EXPORT_FOLDERS, TG::export_folders_running,
                                     "Waiting for export folders to finish.", topic::notify_new_export_folders};

// A folder that is running saves itself at the end, and would overwrite the mark. The mark also ends a pause, so only
// those that are asked for by name get it in spite of one: their user may have paused them to keep files safe.
template <class Folder>
void MarkFolders(FrameGUI& frame, const EditedDaemon& daemon, std::optional<std::string> name, void (Folder::*mark)()) {
    RunDelayedDialog(frame, daemon, [&db = frame.context().db(), name = std::move(name), mark](const WindowToken&) {
        std::string paused_names;
        for (const auto& folder : ReadFolders<Folder>(db, name)) {
            if (!name && folder->ToTuple().paused) {
                paused_names += fmt::format("\n{}", folder->GetName());
                continue;
            }
            std::invoke(mark, *folder);
            db.WriteSynchronous(action::write_serialisable, StoredObject::From(*folder));
        }
        if (!paused_names.empty()) {
            ShowText(
                "These folders are paused, so they were left out. To let one go on, choose it by its name in the "
                "'file' menu." +
                paused_names);
        }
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
    MarkFolders(frame, IMPORT_FOLDERS, std::move(name), &ImportFolder::CheckNow);
}

void RunExportFolder(FrameGUI& frame, std::optional<std::string> name) {
    if (frame.context().legacy_options().Load()->pause_export_folders_sync) {
        ShowText("Export folders are currently paused under the 'file' menu. Please unpause them and try this again.");
    }
    MarkFolders(frame, EXPORT_FOLDERS, std::move(name), &ExportFolder::RunNow);
}

void ManageImportFolders(FrameGUI& frame) {
    ManageFolders<ImportFolder, EditImportFoldersPanel>(frame, IMPORT_FOLDERS, "edit import folders");
}

void ManageExportFolders(FrameGUI& frame) {
    ManageFolders<ExportFolder, EditExportFoldersPanel>(frame, EXPORT_FOLDERS, "edit export folders");
}

}  // namespace tarvel::client

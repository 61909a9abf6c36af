#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/commands/CopyCommands.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/commands/MediaMenus.h"
#include "client/gui/pages/viewer/Canvas.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Menus.h"
#include "client/media/lists/MediaOptions.h"

namespace tarvel::client {

void Canvas::AddCommandItem(wxMenu* menu, std::string_view label, std::string_view description,
                            const std::string& name) {
    if (!commands_.contains(name)) return;
    AppendMenuItem(menu, label, description, [this, name] { ProcessApplicationCommand(ApplicationCommand(name)); });
}

void Canvas::AddInfoMenu(wxMenu* menu) {
    const std::vector<std::string> lines =
        current_media_->GetPrettyInfoLines(context_.services(), context_.media_options());
    wxMenu* info = CreateMenu();
    for (size_t i = 1; i < lines.size(); ++i) AppendMenuLabel(info, lines[i]);
    AddFileViewingStatsMenu(context_, info, *current_media_);
    if (!AppendMenuUnlessEmpty(menu, info, lines.front())) AppendMenuLabel(menu, lines.front());
}

void Canvas::AddInboxAndTrashItems(wxMenu* menu, std::string_view inbox_label,
                                   std::string_view delete_from_trash_label) {
    AppendSeparator(menu);
    if (current_media_->HasInbox()) {
        AddCommandItem(menu, "archive", "Take this file out of the inbox.", "archive_file");
    } else {
        AddCommandItem(menu, inbox_label, "Put this file back in the inbox.", "inbox_file");
    }

    AppendSeparator(menu);
    const auto delete_from = [this, file = current_media_->GetMediaResult()](const ServiceKey& service_key) {
        return [this, file, service_key] { Delete({file}, std::nullopt, service_key); };
    };
    const LocationsManager::Ptr locations = current_media_->GetLocationsManager();
    if (locations->current.contains(LOCAL_FILE_SERVICE_KEY)) {
        AppendMenuItem(menu, "delete", "Send this file to the trash.", delete_from(LOCAL_FILE_SERVICE_KEY));
    } else if (locations->IsTrashed()) {
        AppendMenuItem(menu, delete_from_trash_label, "Delete this file for good.", delete_from(TRASH_SERVICE_KEY));
        AppendMenuItem(menu, "undelete", "Take this file out of the trash.", [this] { Undelete(); });
    }
}

void Canvas::AddManageOpenAndShareMenus(wxMenu* menu) {
    const MediaResultPtr file = current_media_->GetMediaResult();
    AppendSeparator(menu);
    wxMenu* manage = AppendSubmenu(menu, "manage");
    AddCommandItem(manage, "tags", "Edit the tags of this file.", "manage_file_tags");
    if (HasRatingServices(context_)) {
        AddCommandItem(manage, "ratings", "Edit the ratings of this file.", "manage_file_ratings");
    }
    AddCommandItem(manage, "known urls", "Edit the known URLs of this file.", "manage_file_urls");
    AddCommandItem(manage, "notes", "Edit the notes of this file.", "manage_file_notes");

    AddKnownURLsViewCopyMenu(this, context_, menu, *file);

    const auto open_with = [this, file](auto open) {
        return [this, file, open] {
            open(context_, file);
            MediaFocusWentToExternalProgram();
        };
    };
    wxMenu* open = AppendSubmenu(menu, "open");
    AddCommandItem(open, "open in external program", "Open this file with the program for its type.",
                   "open_file_in_external_program");
    AppendMenuItem(open, "in web browser", "Open this file in your web browser.", open_with(OpenFileInWebBrowser));
    if (CanOpenInFileBrowser(context_, *file)) {
        AppendMenuItem(open, "in file browser", "Show this file in your file manager.",
                       open_with(OpenFileInFileBrowser));
    }

    wxMenu* copy = AppendSubmenu(AppendSubmenu(menu, "share"), "copy");
    AddCommandItem(copy, "file", "Copy this file to the clipboard.", "copy_file");
    AddHashTypesMenu(copy, "hash",
                     [this, file](const std::string& type) { CopyHashToClipboard(this, context_, file, type); });
    if (IsStaticImage(*current_media_)) AddCommandItem(copy, "image (bitmap)", "Copy this image's pixels.", "copy_bmp");
    AddCommandItem(copy, "path", "Copy this file's path.", "copy_path");
}

}  // namespace tarvel::client

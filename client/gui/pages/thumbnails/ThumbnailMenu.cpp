#include "client/gui/pages/thumbnails/ThumbnailMenu.h"

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/commands/CopyCommands.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/commands/MediaMenus.h"
#include "client/gui/pages/thumbnails/MediaPanel.h"
#include "client/gui/pages/thumbnails/MediaPanelActions.h"
#include "client/gui/pages/thumbnails/PageStatus.h"
#include "client/gui/widgets/windows/Menus.h"
#include "client/media/lists/MediaOptions.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

std::string WithCount(std::string_view label, int64_t count) {
    return fmt::format("{} ({})", label, ToHumanInt(count));
}

bool IsLocal(const Media& entry) {
    return entry.GetLocationsManager()->IsLocal();
}

bool AnyIsIn(const std::vector<MediaResultPtr>& files, const ServiceKey& service_key) {
    return std::ranges::any_of(files,
                               [&](auto& file) { return file->GetLocationsManager()->current.contains(service_key); });
}

}  // namespace

ThumbnailMenu::ThumbnailMenu(MediaPanel& panel, GUIContext& context)
    : panel_(panel),
      context_(context),
      list_(panel.list()),
      actions_(panel.actions()),
      selected_(list_.GetSelectedMedia()),
      selected_files_(list_.GetSelectedFiles()),
      focused_(actions_.GetFocusedFile()),
      multiple_selected_(selected_files_.size() > 1),
      advanced_mode_(context.options().GetBoolean("advanced_mode")),
      selection_has_local_(AnyIsIn(selected_files_, COMBINED_LOCAL_FILE_SERVICE_KEY)),
      num_files_(static_cast<int64_t>(list_.GetNumFiles())),
      num_inbox_(static_cast<int64_t>(list_.GetNumInbox())),
      remote_(selected_, RemoteFileServices::From(context.services())) {}

wxMenu* ThumbnailMenu::Build() {
    wxMenu* menu = CreateMenu();
    if (focused_) AddSelectionInfo(menu);
    AppendSeparator(menu);
    AppendMenuItem(menu, "refresh", "Run the page's search again.",
                   [&context = context_, page_key = panel_.GetPageKey()] {
                       context.publisher().pub(topic::refresh_query, page_key);
                   });
    if (num_files_ > 0) {
        AppendSeparator(menu);
        AddSelectMenu(menu);
        AddRemoveMenu(menu);
    }
    if (!focused_) return menu;

    AddInboxAndTrashItems(menu);
    AppendSeparator(menu);
    AddManageMenu(menu);
    AddKnownURLsViewCopyMenu(&panel_, context_, menu, *focused_,
                             selected_.size() > 1 ? selected_files_ : std::vector<MediaResultPtr>());
    AddOpenMenu(menu);
    AddShareMenu(menu);
    return menu;
}

void ThumbnailMenu::AddCommand(wxMenu* menu, std::string_view label, std::string_view description,
                               std::string command) {
    AppendMenuItem(menu, label, description, [&actions = actions_, command] { actions.Run(command); });
}

void ThumbnailMenu::AddSelectionInfo(wxMenu* menu) {
    std::vector<std::string> lines;
    if (multiple_selected_) {
        lines = {fmt::format("{} files, {}", ToHumanInt(std::ssize(selected_files_)), GetPrettyTotalSize(selected_))};
    } else {
        lines = list_.GetFocusedMedia()->GetPrettyInfoLines(context_.services(), context_.media_options());
    }
    wxMenu* info = CreateMenu();
    for (size_t i = 1; i < lines.size(); ++i) AppendMenuLabel(info, lines[i]);
    if (selected_.size() == 1) AddFileViewingStatsMenu(context_, info, *list_.GetFocusedMedia());

    auto add = [&](const ServiceKeySet& service_keys, std::string_view phrase) {
        AddServiceKeyLabelsToMenu(context_, info, service_keys, phrase);
    };
    add(remote_.repositories.current.disparate, "some uploaded to");
    if (multiple_selected_) add(remote_.repositories.current.common, "selected uploaded to");
    add(remote_.repositories.pending.disparate, "some pending to");
    add(remote_.repositories.pending.common, "pending to");
    add(remote_.repositories.petitioned.disparate, "some petitioned from");
    add(remote_.repositories.petitioned.common, "petitioned from");
    add(remote_.repositories.deleted.disparate, "some deleted from");
    add(remote_.repositories.deleted.common, "deleted from");
    add(remote_.ipfs.current.disparate, "some pinned to");
    if (multiple_selected_) add(remote_.ipfs.current.common, "selected pinned to");
    add(remote_.ipfs.pending.disparate, "some to be pinned to");
    add(remote_.ipfs.pending.common, "to be pinned to");
    add(remote_.ipfs.petitioned.disparate, "some to be unpinned from");
    add(remote_.ipfs.petitioned.common, Phrase("unpin from", "unpin all from"));

    if (!AppendMenuUnlessEmpty(menu, info, lines.front())) AppendMenuLabel(menu, lines.front());
}

// ---- selecting and removing

void ThumbnailMenu::AddSelectMenu(wxMenu* parent) {
    wxMenu* menu = AppendSubmenu(parent, "select");
    auto add = [&](std::string_view label, std::string_view description, ThumbnailList::Test test) {
        AppendMenuItem(menu, label, description, [&list = list_, test] { list.Select(test); });
    };
    const int64_t num_unselected = num_files_ - std::ssize(selected_files_);
    if (num_unselected > 0) {
        const char* where = num_inbox_ == 0 ? " (all in archive)" : num_inbox_ == num_files_ ? " (all in inbox)" : "";
        AppendMenuItem(menu, fmt::format("{}{}", WithCount("all", num_files_), where), "Select everything.",
                       [&list = list_] { list.SelectAll(); });
    }
    if (num_inbox_ > 0 && num_inbox_ < num_files_) {
        add(WithCount("inbox", num_inbox_), "Select everything in the inbox.", &Media::HasInbox);
        add(WithCount("archive", num_files_ - num_inbox_), "Select everything that is archived.",
            std::not_fn(&Media::HasInbox));
    }
    AddFileDomainItems(menu);
    const auto num_local = std::ranges::count_if(list_.GetSortedMedia(), [](auto& entry) { return IsLocal(*entry); });
    if (num_local > 0 && num_local < std::ssize(list_.GetSortedMedia())) {
        add("local", "Select everything that this client has.", IsLocal);
        add("remote", "Select everything that this client does not have.", std::not_fn(IsLocal));
    }
    if (selected_.empty()) return;
    if (num_unselected > 0) {
        add(WithCount("not selected", num_unselected), "Invert the selection.", std::not_fn(ThumbnailList::IsSelected));
    }
    AppendMenuItem(menu, "none (0)", "Deselect everything.", [&list = list_] { list.SelectNone(); });
}

void ThumbnailMenu::AddFileDomainItems(wxMenu* menu) {
    ServiceKeySet present;
    for (const MediaPtr& entry : list_.GetSortedMedia()) {
        const LocationsManager::Ptr locations = entry->GetLocationsManager();
        for (const auto& [service_key, timestamp] : locations->current) present.insert(service_key);
    }
    present.erase(COMBINED_FILE_SERVICE_KEY);
    present.erase(COMBINED_LOCAL_FILE_SERVICE_KEY);
    if (present.size() < 2) return;
    for (const ServiceType type : {LOCAL_FILE_DOMAIN, LOCAL_FILE_TRASH_DOMAIN, FILE_REPOSITORY}) {
        for (const KnownService& service : context_.services().GetKnownServices({type})) {
            if (!present.contains(service.key)) continue;
            AppendMenuItem(menu, service.name, "Select everything that is there.", [&list = list_, key = service.key] {
                list.Select([&](const Media& entry) { return entry.GetLocationsManager()->current.contains(key); });
            });
        }
    }
}

void ThumbnailMenu::AddRemoveMenu(wxMenu* parent) {
    wxMenu* menu = AppendSubmenu(parent, "remove");
    auto add = [&](std::string_view label, int64_t count, MenuCallback callback) {
        AppendMenuItem(menu, WithCount(label, count), "Remove these files from this page.", std::move(callback));
    };
    auto remove = [this](MediaFilter filter) { return [&actions = actions_, filter] { actions.Remove(filter); }; };
    const int64_t num_selected = std::ssize(selected_files_);
    const bool has_both = num_inbox_ > 0 && num_inbox_ < num_files_;
    const bool some_selected = num_selected > 0 && num_selected < num_files_;

    if (num_selected > 0) add("selected", num_selected, [&list = list_] { list.Remove(ThumbnailList::IsSelected); });
    if (num_selected < num_files_) {
        AppendSeparator(menu);
        add("all", num_files_, remove({}));
    }
    if (has_both || some_selected) AppendSeparator(menu);
    if (has_both) {
        add("inbox", num_inbox_, remove(OnlyFiles(DISCRIMINANT_INBOX)));
        add("archived", num_files_ - num_inbox_, remove(OnlyFiles(DISCRIMINANT_ARCHIVE)));
    }
    if (some_selected) {
        add("not selected", num_files_ - num_selected,
            [&list = list_] { list.Remove(std::not_fn(ThumbnailList::IsSelected)); });
    }
}

// ---- changing files

void ThumbnailMenu::AddInboxAndTrashItems(wxMenu* menu) {
    AppendSeparator(menu);
    if (std::ranges::any_of(selected_files_, [&](auto& file) { return actions_.CanArchiveDeleteFilter(*file); })) {
        AddCommand(menu, "archive/delete filter", "Decide quickly which of these files to keep.",
                   "launch_the_archive_delete_filter");
    }
    if (std::ranges::any_of(selected_, &Media::HasInbox)) {
        AddCommand(menu, Phrase("archive", "archive selected"), "Take the files out of the inbox.", "archive_file");
    }
    if (std::ranges::any_of(selected_, &Media::HasArchive)) {
        AddCommand(menu, Phrase("return to inbox", "return selected to inbox"), "Put the files back in the inbox.",
                   "inbox_file");
    }
    AppendSeparator(menu);
    if (AnyIsIn(selected_files_, LOCAL_FILE_SERVICE_KEY)) {
        AppendMenuItem(menu, Phrase("delete", "delete selected"), "Send the files to the trash.",
                       [&actions = actions_] { actions.Delete(); });
    }
    if (AnyIsIn(selected_files_, TRASH_SERVICE_KEY)) {
        AppendMenuItem(menu, Phrase("delete from trash now", "delete selected from trash now"),
                       "Delete the files for good.", [&actions = actions_] { actions.Delete(TRASH_SERVICE_KEY); });
        AppendMenuItem(menu, Phrase("undelete", "undelete selected"), "Take the files out of the trash.",
                       [&actions = actions_] { actions.Undelete(); });
    }
}

void ThumbnailMenu::AddManageMenu(wxMenu* parent) {
    wxMenu* menu = AppendSubmenu(parent, "manage");
    AddCommand(menu, "tags", "Edit the tags of the selected files.", "manage_file_tags");
    if (HasRatingServices(context_)) {
        AddCommand(menu, "ratings", "Edit the ratings of the selected files.", "manage_file_ratings");
    }
    AddCommand(menu, "urls", "Edit the known URLs of the selected files.", "manage_file_urls");
    AddCommand(menu, "notes", "Edit the notes of the focused file.", "manage_file_notes");
    AddRemoteServicesMenu(menu);
    AddFileRelationshipsMenu(menu);

    wxMenu* regenerate = AppendSubmenu(menu, "regenerate");
    auto add = [&](std::string_view label, std::string_view description, FileMaintenanceJobType job_type) {
        AppendMenuItem(regenerate, label, description,
                       [&actions = actions_, job_type] { actions.RegenerateFileData(job_type); });
    };
    add("thumbnails, but only if wrong size", "Regenerate those thumbnails that have the wrong size.",
        REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL);
    add("thumbnails", "Regenerate the thumbnails from the files.", REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL);
    add("file metadata", "Read type, resolution and duration from the files again.",
        REGENERATE_FILE_DATA_JOB_FILE_METADATA);
}

void ThumbnailMenu::AddRemoteServicesMenu(wxMenu* parent) {
    wxMenu* menu = CreateMenu();
    GUIContext& context = context_;
    MediaPanel& panel = panel_;
    MediaPanelActions& actions = actions_;

    if (!remote_.downloadable.empty()) {
        AppendMenuItem(menu, Phrase("download", "download all possible selected"), "Download the files.", [&actions] {
            actions.Download(GetHashList(actions.GetSelectedFiles(OnlyFiles(DISCRIMINANT_NOT_LOCAL))));
        });
    }
    if (remote_.any_downloading) {
        AppendMenuItem(menu, Phrase("cancel download", "cancel downloads for all possible selected"),
                       "Take the files out of the download queue.", [&] {
                           WriteFilesUpdate(context, COMBINED_LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_RESCIND_PEND,
                                            GetHashSet(actions.GetSelectedFiles(OnlyFiles(DISCRIMINANT_DOWNLOADING))));
                       });
    }

    auto upload = [&](const ServiceKey& key) { UploadFiles(context, actions.GetSelectedFiles(), key); };
    auto rescind_upload = [&](const ServiceKey& key) { RescindUploadFiles(context, actions.GetSelectedFiles(), key); };
    auto petition = [&](const ServiceKey& key) { PetitionFiles(&panel, context, actions.GetSelectedFiles(), key); };
    auto rescind_petition = [&](const ServiceKey& key) {
        RescindPetitionFiles(context, actions.GetSelectedFiles(), key);
    };
    auto add = std::bind_front(AddServiceKeysToMenu, std::ref(context), menu);

    add(remote_.uploadable, Phrase("upload to", "upload all possible selected to"), "Pend the files for upload.",
        upload);
    add(remote_.repositories.pending.any, Phrase("rescind pending upload to", "rescind pending selected uploads to"),
        "Take back the pending upload.", rescind_upload);
    add(remote_.petitionable, Phrase("petition for removal from", "petition all possible selected for removal from"),
        "Ask the repository to remove the files.", petition);
    add(remote_.repositories.petitioned.any, Phrase("rescind petition for", "rescind selected petitions for"),
        "Take back the petition.", rescind_petition);
    add(remote_.deletable, Phrase("delete from", "delete all possible selected from"),
        "Delete the files from the repository.", [&actions](const ServiceKey& key) { actions.Delete(key); });
    add(remote_.pinnable, Phrase("pin to", "pin all to"), "Pend the files for pinning.", upload);
    add(remote_.ipfs.pending.any, "rescind pin to", "Take back the pending pin.", rescind_upload);
    add(remote_.unpinnable, Phrase("unpin from", "unpin all from"), "Pend the files for unpinning.", petition);
    add(remote_.ipfs.petitioned.any, "rescind unpin from", "Take back the pending unpin.", rescind_petition);
    if (multiple_selected_) {
        const std::vector<ServiceKey> daemons = context.services().GetServiceKeys({IPFS});
        add(std::set<ServiceKey>(daemons.begin(), daemons.end()), "pin new directory to",
            "Pin the files, and share them as one directory.",
            [&](const ServiceKey& key) { PinDirectory(&panel, context, actions.GetSelectedFiles(), key); });
    }
    AppendMenuUnlessEmpty(parent, menu, "remote services");
}

// ---- opening and sharing

void ThumbnailMenu::AddOpenMenu(wxMenu* parent) {
    wxMenu* menu = AppendSubmenu(parent, "open");
    AddCommand(menu, "in external program", "Open the file with the program for its type.",
               "open_file_in_external_program");
    AddCommand(menu, "in a new page", "Show the selected files in a page of their own.", "open_selection_in_new_page");
    AppendMenuItem(menu, "in web browser", "Open the file in your web browser.",
                   [&actions = actions_] { actions.OpenInWebBrowser(); });
    if (CanOpenInFileBrowser(context_, *focused_)) {
        AppendMenuItem(menu, "in file browser", "Show the file in your file manager.",
                       [&actions = actions_] { actions.OpenInFileBrowser(); });
    }
}

void ThumbnailMenu::AddShareMenu(wxMenu* parent) {
    wxMenu* menu = CreateMenu();
    AddCopyMenu(menu);
    wxMenu* export_menu = CreateMenu();
    AddCommand(export_menu, Phrase("file", "files"), "Export the selected files to a folder.", "export_files");
    AppendMenuUnlessEmpty(menu, export_menu, "export");
    const auto booru =
        std::static_pointer_cast<ServiceLocalServerService>(context_.services().GetService(LOCAL_BOORU_SERVICE_KEY));
    if (booru->GetPort()) {
        AppendMenuItem(menu, "on local booru", "Show the selected files to whoever has the link.",
                       [&panel = panel_, &context = context_] {
                           ShareOnLocalBooru(&panel, context, GetHashList(panel.actions().GetSelectedFiles()));
                       });
    }
    AppendMenuUnlessEmpty(parent, menu, "share");
}

void ThumbnailMenu::AddCopyMenu(wxMenu* parent) {
    wxMenu* menu = CreateMenu();
    GUIContext& context = context_;
    MediaPanel& panel = panel_;
    auto copy_hash = [&, file = focused_](const std::string& type) {
        CopyHashToClipboard(&panel, context, file, type);
    };
    auto copy_hashes = [&](const std::string& type) {
        CopyHashesToClipboard(&panel, context, panel.actions().GetSelectedFiles(), type);
    };

    if (selection_has_local_) {
        AddCommand(menu, Phrase("file", "files"), "Copy the selected files to the clipboard.", "copy_file");
        if (advanced_mode_) AddHashTypesMenu(menu, "hash", copy_hash);
        if (advanced_mode_ && multiple_selected_) AddHashTypesMenu(menu, "hashes", copy_hashes);
    } else if (advanced_mode_) {
        AppendMenuItem(menu, "sha256 hash", "Copy the file's hash.", [copy_hash] { copy_hash("sha256"); });
        if (multiple_selected_)
            AddCommand(menu, "sha256 hashes", "Copy the selected files' hashes.", "copy_sha256_hash");
    }

    for (const KnownService& service : context.services().GetKnownServices({IPFS})) {
        if (!focused_->GetLocationsManager()->current.contains(service.key)) continue;
        AppendMenuItem(
            menu, fmt::format("{} multihash", service.name), "Copy the file's multihash.",
            [&, file = focused_, key = service.key] { CopyServiceFilenamesToClipboard(context, {file}, key); });
    }
    for (const KnownService& service : context.services().GetKnownServices({IPFS})) {
        if (!multiple_selected_ || !remote_.ipfs.current.any.contains(service.key)) continue;
        AppendMenuItem(menu, fmt::format("{} multihashes", service.name), "Copy the selected files' multihashes.",
                       [&, key = service.key] {
                           CopyServiceFilenamesToClipboard(context, panel.actions().GetSelectedFiles(), key);
                       });
    }

    if (focused_->GetLocationsManager()->IsLocal()) {
        if (focused_->IsStaticImage()) AddCommand(menu, "image (bitmap)", "Copy the image's pixels.", "copy_bmp");
        AppendMenuItem(menu, "path", "Copy the file's path.",
                       [&, file = focused_] { CopyPathsToClipboard(context, {file}); });
    }
    if (multiple_selected_ && selection_has_local_)
        AddCommand(menu, "paths", "Copy the selected files' paths.", "copy_path");
    AppendMenuUnlessEmpty(parent, menu, "copy");
}

}  // namespace tarvel::client

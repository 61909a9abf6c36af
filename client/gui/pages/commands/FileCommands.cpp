#include "client/gui/pages/commands/FileCommands.h"

#include <fmt/format.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/ClientPaths.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/IPFSDaemon.h"
#include "client/downloader/services/QuickDownloadManager.h"
#include "client/gui/pages/commands/EditDeleteFilesPanel.h"
#include "client/gui/widgets/controls/Inputs.h"
#include "client/gui/widgets/dialogs/DialogInputLocalBooruShare.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Clock.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/system/Launching.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_REGENERATED_WITHOUT_CHOICE = 50;

// Finding a file waits for the disk, so a worker does it.
void WithFilePath(GUIContext& context, const MediaResultPtr& file,
                  std::function<void(const std::filesystem::path&)> use) {
    context.workers().CallToThread("open file", [&context, file, use = std::move(use)] {
        use(context.files().GetFilePath(file->GetHash(), file->GetMime()));
    });
}

Hashes GetHashesWhere(const std::vector<MediaResultPtr>& files,
                      const std::function<bool(const LocationsManager&)>& test) {
    Hashes hashes;
    for (const MediaResultPtr& file : files) {
        if (test(*file->GetLocationsManager())) hashes.insert(file->GetHash());
    }
    return hashes;
}

std::string GetRegenerationText(FileMaintenanceJobType job_type, const std::string& count) {
    if (job_type == REGENERATE_FILE_DATA_JOB_FILE_METADATA) {
        return fmt::format(
            "This will reparse the {} selected files' metadata.\n\nIf the files were imported before some more recent "
            "improvement in the parsing code (such as EXIF rotation or bad video resolution or duration or frame count "
            "calculation), this will update them.",
            count);
    }
    if (job_type == REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL) {
        return fmt::format("This will force-regenerate the {} selected files' thumbnails.", count);
    }
    return fmt::format("This will regenerate the {} selected files' thumbnails, but only if they are the wrong size.",
                       count);
}

}  // namespace

Hashes GetHashSet(const std::vector<MediaResultPtr>& files) {
    Hashes hashes;
    for (const MediaResultPtr& file : files) hashes.insert(file->GetHash());
    return hashes;
}

std::vector<Hash> GetHashList(const std::vector<MediaResultPtr>& files) {
    std::vector<Hash> hashes;
    hashes.reserve(files.size());
    for (const MediaResultPtr& file : files) hashes.push_back(file->GetHash());
    return hashes;
}

void WriteFilesUpdate(GUIContext& context, const ServiceKey& service_key, ContentUpdateAction action,
                      const Hashes& hashes, std::optional<std::string> reason) {
    if (hashes.empty()) return;
    context.WriteContentUpdates(
        {{service_key, {ContentUpdate(CONTENT_TYPE_FILES, action, hashes, std::move(reason))}}});
}

// ---- deleting

std::optional<DeleteJobs> GetDeleteFilesJobs(wxWindow* parent, GUIContext& context,
                                             const std::vector<MediaResultPtr>& files,
                                             const std::string& default_reason,
                                             const std::optional<ServiceKey>& suggested_service_key) {
    const ClientOptions& options = context.options();
    std::vector<DeleteChoice> choices =
        GetDeleteChoices(files, suggested_service_key, options.GetBoolean("use_advanced_file_deletion_dialog"));
    if (choices.empty()) return std::nullopt;
    if (DeleteChoice& choice = choices.front(); choice.SendsToTrash()) {
        const auto legacy = context.legacy_options().Load();
        const std::string warning = GetTrashWarning(files, legacy->trash_max_size);
        if (warning.empty() && !legacy->confirm_trash) return MakeDeleteJobs(choice, default_reason);
        choice.text += warning;
        choice.overfills_trash = !warning.empty();
    }
    return EditInDialog<EditDeleteFilesPanel>(parent, {"Delete files?", "regular_center_dialog"}, options,
                                              std::move(choices), default_reason);
}

void WriteDeleteJobs(GUIContext& context, DeleteJobs jobs) {
    // A long-running call is not dropped when the user closes the client right after deleting.
    context.workers().CallToThreadLongRunning("delete files", [&db = context.db(), jobs = std::move(jobs)] {
        for (const ServiceKeysToContentUpdates& job : jobs.jobs) WriteContentUpdatesInTurn(db, job);
        if (jobs.commit_at_once) db.CommitChanges();
    });
}

void UndeleteFiles(wxWindow* parent, GUIContext& context, const Hashes& hashes, std::string_view question) {
    if (hashes.empty()) return;
    if (context.legacy_options().Load()->confirm_trash && !Confirm(parent, question)) return;
    WriteFilesUpdate(context, TRASH_SERVICE_KEY, CONTENT_UPDATE_UNDELETE, hashes);
}

// ---- opening

void OpenExternally(GUIContext& context, const MediaResultPtr& file) {
    WithFilePath(context, file, [command = context.options().GetMimeLaunch(file->GetMime())](const auto& path) {
        LaunchFile(path, command);
    });
}

void OpenFileInWebBrowser(GUIContext& context, const MediaResultPtr& file) {
    WithFilePath(context, file, [&context](const auto& path) { LaunchPathInWebBrowser(path, context.options()); });
}

bool CanOpenInFileBrowser(GUIContext& context, const MediaResult& file) {
    return !PLATFORM_LINUX && context.options().GetBoolean("advanced_mode") && file.GetLocationsManager()->IsLocal();
}

void OpenFileInFileBrowser(GUIContext& context, const MediaResultPtr& file) {
    WithFilePath(context, file, OpenFileLocation);
}

// ---- editing and maintenance

namespace {

class EditNotesPanel : public EditSingleCtrlPanel<std::string> {
public:
    EditNotesPanel(wxWindow* parent, const std::string& notes) : EditSingleCtrlPanel(parent, {"manage_file_notes"}) {
        auto* text = SetControl(new SaneMultilineTextCtrl(this, notes, 0, {80, 14}));
        text->SetInsertionPointEnd();
        SetFocusLater(text);
    }
};

}  // namespace

void ManageNotes(wxWindow* window, WindowTasks& tasks, std::function<MediaResultPtr()> get_file, std::string title) {
    static int last_request = 0;
    const MediaResultPtr file = get_file();
    if (!file) return;
    GUIContext& context = GUIContext::Current();
    auto edit = [&context, window, hash = file->GetHash(), get_file = std::move(get_file), title = std::move(title),
                 token = tasks.token(), request = ++last_request](const std::string& notes) {
        const MediaResultPtr in_view = get_file();
        if (request != last_request || !in_view || in_view->GetHash() != hash) return;
        const auto edited = EditInDialog<EditNotesPanel>(window, title, notes);
        if (edited) {
            const ContentUpdate update(CONTENT_TYPE_NOTES, CONTENT_UPDATE_SET, NotesRow{*edited, hash});
            context.WriteContentUpdates({{LOCAL_NOTES_SERVICE_KEY, {update}}});
        }
        if (!token.expired()) window->SetFocus();
    };
    tasks.Run(
        "read notes", [&context, hash = file->GetHash()] { return context.db().Read(action::file_notes, hash); }, edit);
}

bool RegenerateFileData(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                        FileMaintenanceJobType job_type) {
    if (files.empty()) return false;
    const std::string count = ToHumanInt(std::ssize(files));
    const std::string text = GetRegenerationText(job_type, count);
    if (files.size() > MAX_REGENERATED_WITHOUT_CHOICE) {
        const std::string question = fmt::format(
            "{}\n\nYou have selected {} files, so this job may take some time. You can run it all now or schedule it "
            "to the overall file maintenance queue for later spread-out processing.",
            text, count);
        const auto now =
            GetYesYesNo<bool>(parent, question, {{"do it now", true}, {"do it later", false}}, "forget it");
        if (now == false) context.files_maintenance().ScheduleJob(GetHashList(files), job_type);
        if (now != true) return false;
    } else if (!Confirm(parent, text)) {
        return false;
    }
    context.workers().CallToThread("regenerate file data", [&context, files, job_type] {
        Sleep(0.1);  // the preview closes its file meanwhile
        context.files_maintenance().RunJobImmediately(files, job_type);
    });
    return true;
}

void ShareOnLocalBooru(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    if (hashes.empty()) return;
    EditLocalBooruShare(parent, context, {GenerateKey(), "", "", GetNow() + 86400, hashes}, true);
}

// ---- remote services

void DownloadFiles(GUIContext& context, const std::vector<Hash>& hashes) {
    context.quick_download_manager().DownloadFiles(hashes);
}

void UploadFiles(GUIContext& context, const std::vector<MediaResultPtr>& files, const ServiceKey& service_key) {
    auto can_upload = [&](const LocationsManager& at) {
        return at.IsLocal() && !at.current.contains(service_key) && !at.pending.contains(service_key);
    };
    WriteFilesUpdate(context, service_key, CONTENT_UPDATE_PEND, GetHashesWhere(files, can_upload));
}

void RescindUploadFiles(GUIContext& context, const std::vector<MediaResultPtr>& files, const ServiceKey& service_key) {
    auto is_pending = [&](const LocationsManager& at) { return at.pending.contains(service_key); };
    WriteFilesUpdate(context, service_key, CONTENT_UPDATE_RESCIND_PEND, GetHashesWhere(files, is_pending));
}

void PetitionFiles(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                   const ServiceKey& service_key) {
    const Hashes hashes =
        GetHashesWhere(files, [&](const LocationsManager& at) { return at.current.contains(service_key); });
    if (hashes.empty()) return;
    const ServicePtr service = context.services().GetService(service_key);
    std::optional<std::string> reason = "ipfs";
    if (service->GetServiceType() == FILE_REPOSITORY) {
        const std::string these =
            hashes.size() == 1 ? "this file" : fmt::format("these {} files", ToHumanInt(std::ssize(hashes)));
        reason =
            EnterText(parent, fmt::format("Enter a reason for {} to be removed from {}.", these, service->GetName()));
    }
    if (reason) WriteFilesUpdate(context, service_key, CONTENT_UPDATE_PETITION, hashes, reason);
}

void PinDirectory(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                  const ServiceKey& service_key) {
    const Hashes hashes = GetHashesWhere(
        files, [&](const LocationsManager& at) { return at.IsLocal() || at.current.contains(service_key); });
    if (hashes.empty()) return;
    const auto note = EnterText(parent, "Enter a note to describe this directory.");
    if (!note) return;
    context.workers().CallToThread("pin ipfs directory", [=, service = context.services().GetService(service_key)] {
        IPFSDaemon(GetImportContext(), service).PinDirectory({hashes.begin(), hashes.end()}, *note);
    });
}

void RescindPetitionFiles(GUIContext& context, const std::vector<MediaResultPtr>& files,
                          const ServiceKey& service_key) {
    auto is_petitioned = [&](const LocationsManager& at) { return at.petitioned.contains(service_key); };
    WriteFilesUpdate(context, service_key, CONTENT_UPDATE_RESCIND_PETITION, GetHashesWhere(files, is_petitioned));
}

}  // namespace tarvel::client

#include "client/gui/shell/ServiceCommands.h"

#include <fmt/format.h>

#include "client/controller/GUIThread.h"
#include "client/core/Topics.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/jobs/JobKey.h"
#include "client/core/services/PublicTagRepository.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/IPFSDaemon.h"
#include "client/downloader/services/LocalServerSetup.h"
#include "client/downloader/services/PendingUploads.h"
#include "client/downloader/services/RepositorySync.h"
#include "client/downloader/services/UpdateFiles.h"
#include "client/gui/manage/services/ManageAccountTypesPanel.h"
#include "client/gui/manage/services/ManageClientServicesPanel.h"
#include "client/gui/manage/services/ManageServerServicesPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/dialogs/DialogSelectFromURLTree.h"
#include "client/gui/widgets/dialogs/ShowKeys.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

using repository::Credentials;

namespace {

// The job of a request to a server. A slow one gets a popup, whose cancel button should drop the answer. To be finished
// and deleted.
JobKeyPtr WaitForServer(FrameGUI& frame, const std::string& name) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_text_1, fmt::format("waiting for {}…", name));
    frame.tasks().CallLater(0.5, "show the wait for a server", [&frame, job_key] {
        if (!job_key->IsDone()) frame.context().publisher().pub(topic::message, job_key);
    });
    return job_key;
}

void EndWait(const JobKeyPtr& job_key) {
    job_key->Finish();
    job_key->Delete();
}

// Calls `ask` with the server on a worker, then `then` with the server and the answer.
template <class Ask, class Then>
void AskServer(FrameGUI& frame, const ServiceKey& service_key, Ask ask, Then then) {
    const ServerAdministration server(GetImportContext(), service_key);
    const JobKeyPtr job_key = WaitForServer(frame, server.GetService().GetName());
    frame.tasks().Run(
        "ask a server", [=] { return std::invoke(ask, server); },
        [=](const auto& answer) {
            if (!job_key->IsCancelled()) then(server, answer);
        },
        {.finally = [job_key] { EndWait(job_key); }});
}

// Returns nullopt when the user cancels or the text is not hexadecimal.
std::optional<Bytes> EnterHex(FrameGUI& frame, std::string_view message) {
    const auto text = EnterText(&frame, message);
    if (!text) return std::nullopt;
    try {
        return Bytes::FromHex(*text);
    } catch (const SerialisationException&) {
        ShowMessageBox(&frame, "Could not understand that! It should consist of hexadecimal digits.");
        return std::nullopt;
    }
}

// Adds a remote service under a name that is free, and returns its key. Waits for the database.
ServiceKey AddRemoteService(GUIContext& context, ServiceType type, const std::string& name,
                            const Credentials& credentials) {
    std::vector<ServicePtr> services = context.services().GetServices();
    std::set<std::string> names;
    for (const ServicePtr& service : services) names.insert(service->GetName());
    SerialisableDictionary settings;
    settings.Set("credentials", std::make_shared<Credentials>(credentials));
    services.push_back(GenerateService(GenerateKey(), type, GetNonDupeName(name, names), settings));
    context.SetServices(services);
    return services.back()->GetServiceKey();
}

// Vetoes when the settings are missing or wrong.
Credentials GetPublicTagRepositoryCredentials() {
    const auto host = GetPublicTagRepositorySetting("HOST");
    const auto key = GetPublicTagRepositorySetting("KEY");
    if (!host || !key) {
        throw VetoException(
            "No public tag repository is set up for this client.\n\nIf you know of one, add it under services->manage "
            "services, or name it in the environment variables TARVEL_PUBLIC_TAG_REPOSITORY_HOST, "
            "TARVEL_PUBLIC_TAG_REPOSITORY_PORT and TARVEL_PUBLIC_TAG_REPOSITORY_KEY.");
    }
    const std::string port = GetPublicTagRepositorySetting("PORT").value_or(std::to_string(DEFAULT_SERVICE_PORT));
    try {
        return Credentials::GenerateCredentialsFromConnectionString(fmt::format("{}@{}:{}", *key, *host, port));
    } catch (const DataMissing&) {
        throw VetoException("The port or the key in the settings of the public tag repository cannot be read!");
    }
}

}  // namespace

void ManageServices(FrameGUI& frame) {
    GUIContext& context = frame.context();
    ScopeExit wake([&context] {
        context.publisher().pub(topic::notify_unknown_accounts);
        context.publisher().pub(topic::notify_restart_repo_sync_daemon);
    });
    DaemonHold hold(DaemonHold::REPOSITORY_SYNC);
    ManageInDialog<ManageClientServicesPanel>(&frame, "manage services", context);
}

void UploadPending(FrameGUI& frame, const ServiceKey& service_key) {
    GUIContext& context = frame.context();
    const JobKeyPtr job_key = WaitForServer(frame, context.services().GetName(service_key));
    frame.tasks().Run(
        "check before upload",
        [&context, service_key] { CheckCanUploadPending(GetImportContext(), context.repository_sync(), service_key); },
        [&context, service_key, job_key] {
            if (job_key->IsCancelled() || TG::currently_uploading_pending.exchange(true)) return;
            context.publisher().pub(topic::notify_new_pending);
            context.workers().CallToThread("upload pending",
                                           [service_key] { THREADUploadPending(GetImportContext(), service_key); });
        },
        {.finally = [job_key] { EndWait(job_key); },
         .on_error =
             [&frame, job_key](std::exception_ptr error) {
                 if (job_key->IsCancelled()) return;
                 ShowMessageBox(&frame, fmt::format("Unfortunately, there is a problem with starting the upload: {}",
                                                    DescribeError(error).text));
             }});
}

void ImportUpdateFiles(FrameGUI& frame) {
    ShowMessageBox(&frame,
                   "This lets you manually import a directory of update files for your repositories. Any update files "
                   "that match what your repositories are looking for will be automatically linked so they do not have "
                   "to be downloaded.");
    const auto folder = ChooseFolder(&frame, "Select location.");
    if (!folder) return;
    frame.tasks().Run(
        "import update files",
        [folder] {
            std::vector<std::filesystem::path> paths;
            for (const auto& entry : std::filesystem::directory_iterator(*folder)) {
                if (entry.is_regular_file()) paths.push_back(entry.path());
            }
            if (!paths.empty()) ImportUpdateFiles(GetImportContext(), paths);
            return !paths.empty();
        },
        [&frame](bool found_files) {
            if (!found_files) ShowMessageBox(&frame, "No files in that directory!");
        });
}

void StartIPFSDownload(FrameGUI& frame) {
    GUIContext& context = frame.context();
    LabelledValues<ServicePtr> choices;
    for (const ServicePtr& service : context.services().GetServices({IPFS}, false))
        choices.emplace_back(service->GetName(), service);
    if (choices.empty()) return;
    const std::optional<ServicePtr> service =
        choices.size() == 1 ? choices[0].second : SelectFromList(&frame, "Select which IPFS Daemon", choices);
    if (!service) return;
    const auto multihash = EnterText(&frame, "Enter multihash to download.");
    if (!multihash) return;

    auto choose = [&context, &frame, alive = frame.tasks().token()](const URLTree& tree) {
        return context.gui_thread().CallBlocking([&frame, alive, tree] {
            if (alive.expired()) return std::vector<std::string>();
            DialogSelectFromURLTree dialog(&frame, tree);
            return dialog.ShowModal() == wxID_OK ? dialog.GetURLs() : std::vector<std::string>();
        });
    };
    context.workers().CallToThread("ipfs download", [=] {
        IPFSDaemon(GetImportContext(), *service).ImportFile(std::string(Trim(*multihash)), false, choose);
    });
}

// ---- quick set-ups

void AutoRepoSetup(FrameGUI& frame) {
    GUIContext& context = frame.context();
    Credentials credentials;
    if (!RunUnlessVetoed(&frame, [&] { credentials = GetPublicTagRepositoryCredentials(); })) return;

    std::string question =
        "This will automatically set up your client with the Public Tag Repository, just as if you had added it "
        "manually under services->manage services.\n\nBe aware that it may hold hundreds of millions of mappings. "
        "Processing takes a lot of CPU and HDD work, and, due to the unavoidable mechanical latency of HDDs, will only "
        "work in reasonable time if your tarvel database is on an SSD.";
    if (std::ranges::any_of(context.services().GetServices({TAG_REPOSITORY}), [&](const ServicePtr& service) {
            return static_cast<ServiceRemote&>(*service).GetCredentials() == credentials;
        })) {
        question +=
            "\n\nYou seem to have it already. If it is paused or desynchronised, this is best fixed under "
            "services->review services. Are you sure you want to add a duplicate?";
    }
    if (!Confirm(&frame, question, {.yes_label = "do it", .no_label = "not now"})) return;
    context.workers().CallToThread("add the public tag repository", [&context, credentials] {
        AddRemoteService(context, TAG_REPOSITORY, "public tag repository", credentials);
        ShowText(
            "Public tag repository setup done! Check services->review services to see it.\n\nIt may hold a lot of tags "
            "and will sync a little bit at a time when you are not using the client. Expect it to take a few weeks to "
            "sync fully.");
    });
}

void AutoServerSetup(FrameGUI& frame) {
    if (!Confirm(&frame,
                 "This will attempt to start the server in the same install directory as this client, initialise it, "
                 "and store the resultant admin accounts in the client.")) {
        return;
    }
    frame.context().workers().CallToThread("set up a local server", [&context = frame.context()] {
        SetUpLocalServer(GetImportContext(), GetDatabaseFolder(), [&context](const Credentials& credentials) {
            ShowKeys::Post(ShowKeys::Kind::ACCESS, {credentials.GetAccessKey().value()});
            return AddRemoteService(context, SERVER_ADMIN, "local server admin", credentials);
        });
    });
}

// ---- for administrators

void ShowAccountInfo(FrameGUI& frame, const ServiceKey& service_key) {
    const auto account_key = EnterHex(frame, "Enter the account's account key.");
    if (!account_key) return;
    AskServer(
        frame, service_key, [=](const ServerAdministration& server) { return server.GetAccountInfoText(*account_key); },
        [&frame](const auto&, const std::string& text) { ShowMessageBox(&frame, text); });
}

void FetchIP(FrameGUI& frame, const ServiceKey& service_key) {
    const auto hash = EnterHex(frame, "Enter the file's hash.");
    if (!hash) return;
    AskServer(
        frame, service_key, [=](const ServerAdministration& server) { return server.GetUploaderText(*hash); },
        [&frame](const auto&, const std::string& text) {
            Print(text);
            ShowMessageBox(&frame, fmt::format("{}\n\nThis has been written to the log.", text));
        });
}

void ManageAccountTypes(FrameGUI& frame, const ServiceKey& service_key) {
    AskServer(frame, service_key, &ServerAdministration::GetAccountTypes,
              [&frame](const auto& server, const auto& types) {
                  ManageInDialog<ManageAccountTypesPanel>(&frame, "manage account types", server, types);
              });
}

void ManageServerServices(FrameGUI& frame, const ServiceKey& service_key) {
    AskServer(frame, service_key, &ServerAdministration::GetServices,
              [&frame](const auto& server, const auto& services) {
                  ManageInDialog<ManageServerServicesPanel>(&frame, "manage server services", server, services);
              });
}

void BackupService(FrameGUI& frame, const ServiceKey& service_key) {
    if (!Confirm(&frame,
                 "This will tell the server to lock and copy its database files. It will probably take a few minutes "
                 "to complete, during which time it will not be able to serve any requests.",
                 {.yes_label = "do it", .no_label = "forget it"})) {
        return;
    }
    frame.context().workers().CallToThread(
        "back up a server", [server = ServerAdministration(GetImportContext(), service_key)] { server.BackUp(); });
}

}  // namespace tarvel::client

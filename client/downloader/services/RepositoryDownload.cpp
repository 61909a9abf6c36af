#include "client/downloader/services/RepositoryDownload.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/jobs/JobKey.h"
#include "client/core/jobs/SplashTopics.h"
#include "client/core/services/ServiceRepository.h"
#include "client/downloader/network/NetworkJobTarvel.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/UpdateFiles.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

constexpr const char* PAUSED_TEXT =
    "The repository has been paused for now. Please look into what could be wrong and report this.";
constexpr const char* SERVER_WENT_BACK_TEXT =
    "The server of {} no longer has the updates that this client has processed. It has probably gone back to an older "
    "backup. The repository has been paused, so that no file gets a wrong tag.\n\nTo go on, please turn on the "
    "advanced "
    "mode in the help menu, choose \"reset processing cache\" for the repository under review services, and then "
    "unpause it. What you have not uploaded yet is kept.";

void DelayAfterCancel(ServiceRepository& service) {
    service.DelayFutureRequests("download was recently cancelled", 180);
}

// For an update that is what the server promised, and still of no use: asking again would not help.
void PauseForBadUpdate(ServiceRepository& service, const std::string& message) {
    service.Pause();
    service.DealWithFundamentalNetworkError();
    ShowText(message);
}

}  // namespace

RepositorySync::Download::Download(RepositorySync& sync, const ServiceRepository& service,
                                   std::optional<int64_t> stop_time)
    : sync_(sync),
      client_(sync.client_),
      service_key_(service.GetServiceKey()),
      name_(service.GetName()),
      stop_time_(stop_time),
      state_(sync.GetState(service_key_)) {}

void RepositorySync::Download::Run() {
    try {
        SyncDownloadMetadata();
        SyncDownloadUpdates();
        SyncThumbnails();
    } catch (const ShutdownException&) {
    } catch (const NotFoundException& error) {
        Print(fmt::format("{} lacks what it has announced: {}", name_, error.what()));  // its status tells the user
    } catch (...) {
        auto service = sync_.FindRepository(service_key_);
        if (!service) return;
        const std::string text = DescribeError().text;
        service->DelayAfterError();
        ShowText(fmt::format(
            "The service \"{}\" encountered an error while trying to sync! The error was \"{}\". It will not do any "
            "work for a little while. If the fix is not obvious, please report this.",
            name_, text));
        ShowException();
    }
    auto service = sync_.FindRepository(service_key_);
    if (service && service->IsDirty()) client_.publisher.pub(topic::important_dirt_to_clean);
}

std::shared_ptr<ServiceRepository> RepositorySync::Download::GetServiceIfFunctional() const {
    CheckIfThreadShuttingDown();
    auto service = sync_.FindRepository(service_key_);
    return service && service->CanSyncDownload() && state_.waiting_resets == 0 ? service : nullptr;
}

template <class Value>
std::optional<ServiceAnswer> RepositorySync::Download::Get(ServiceRepository& service, std::string_view what,
                                                           std::string_view command, std::string_view argument,
                                                           const Value& value) {
    SerialisableDictionary arguments;
    arguments.Set(argument, value);
    try {
        return service.Request(GET, command, arguments, {.popup = popup_});
    } catch (const CancelledException& error) {
        if (popup_ && popup_->IsCancelled()) {
            DelayAfterCancel(service);
        } else {
            service.DelayAfterCancel(error);
        }
    } catch (const CertificateChangedException& error) {
        ShowText(error.what());  // only the user can end this
    } catch (const NotFoundException&) {
        throw;
    } catch (const NetworkException& error) {
        Print(fmt::format("Attempting to download {} for {} resulted in a network error:", what, name_));
        Print(error.what());
    }
    return std::nullopt;
}

void RepositorySync::Download::SyncDownloadMetadata() {
    auto service = GetServiceIfFunctional();
    if (!service) return;
    const auto metadata = service->GetMetadata();
    if (!metadata->UpdateDue(true)) return;

    // The answer begins with the last update that this client knows files of. A server that has another one there went
    // back to an older backup, and may since have given its ids to other tags and files.
    const auto known = metadata->GetUpdateIndicesAndHashes();
    const auto last =
        std::ranges::find_if(known.rbegin(), known.rend(), [](const auto& entry) { return !entry.second.empty(); });
    const bool has_last = last != known.rend();
    auto answer =
        Get(*service, "metadata", "metadata", "since", has_last ? last->first : metadata->GetNextUpdateIndex());
    if (!answer) return;
    auto slice = answer->GetArguments().Get<repository::Metadata>("metadata_slice");
    const auto is_last = [&](const auto& entry) {  // the server may list the hashes in another order
        return entry.first == last->first && std::ranges::is_permutation(entry.second, last->second);
    };
    if (has_last && std::ranges::none_of(slice->GetUpdateIndicesAndHashes(), is_last)) {
        service->Pause();
        ShowText(fmt::format(SERVER_WENT_BACK_TEXT, name_));
        return;
    }

    // The database comes first: if the client dies in between, it fetches the slice again. The same when a full disk
    // undoes what was not committed yet.
    client_.db.WriteSynchronous(action::associate_repository_update_hashes, service_key_, slice);
    client_.db.CommitChanges();
    metadata->UpdateFromSlice(*slice);
    state_.ClearCache();
    service->SetDirty();
}

void RepositorySync::Download::SyncDownloadUpdates() {
    if (!GetServiceIfFunctional()) return;
    DownloadEach("update", client_.db.Read(action::missing_repository_update_hashes, service_key_),
                 [this](ServiceRepository& service, const Hash& hash) { return DownloadUpdate(service, hash); });
}

void RepositorySync::Download::SyncThumbnails() {
    if (!GetServiceIfFunctional()) return;
    DownloadEach("thumbnail", client_.db.Read(action::missing_thumbnail_hashes, service_key_),
                 [this](ServiceRepository& service, const Hash& hash) {
                     try {
                         auto answer = Get(service, "a thumbnail", "thumbnail", "hash", hash);
                         if (answer) client_.files.AddThumbnailFromBytes(hash, answer->GetBytes());
                         return answer.has_value();
                     } catch (const NotFoundException&) {
                         return true;  // the file was deleted, as an update will tell
                     }
                 });
}

void RepositorySync::Download::DownloadEach(std::string_view item, const std::vector<Hash>& hashes,
                                            const DownloadOne& download) {
    if (hashes.empty()) return;
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true, .stop_time = stop_time_});
    job_key->SetVariable(popup_title, fmt::format("{} sync: downloading {}s", name_, item));
    client_.publisher.pub(topic::message, job_key);
    popup_ = job_key;
    ScopeExit finish([&] {
        popup_ = nullptr;
        job_key->DeleteVariable(popup_network_job);
        job_key->Finish();
        job_key->Delete(5);
        if (auto service = sync_.FindRepository(service_key_)) client_.publisher.pub(topic::service_updated, service);
    });

    const int64_t total = std::ssize(hashes);
    for (int64_t i = 0; i < total; ++i) {
        const std::string status = fmt::format("{} {}", item, ConvertValueRangeToPrettyString(i + 1, total));
        client_.publisher.pub(topic::splash_set_status_text_quietly, status);
        job_key->SetVariable(popup_text_1, status);
        job_key->SetVariable(popup_gauge_1, {i + 1, total});

        const bool cancelled = job_key->WaitIfNeeded();
        auto service = GetServiceIfFunctional();  // a shutdown also cancels the job, but must not delay the service
        if (!service) return;
        if (cancelled) return DelayAfterCancel(*service);
        if (!download(*service, hashes[i])) return;
    }
    job_key->SetVariable(popup_text_1, "finished");
    job_key->DeleteVariable(popup_gauge_1);
}

bool RepositorySync::Download::DownloadUpdate(ServiceRepository& service, const Hash& hash) {
    auto answer = Get(service, "an update", "update", "update_hash", hash);
    if (!answer) return false;
    const Bytes& bytes = answer->GetBytes();
    if (GetSHA256(bytes) != hash) {
        service.DelayFutureRequests("had an unusual update response");
        return false;
    }

    SerialisablePtr update;
    const auto pause = [&] {
        PauseForBadUpdate(service, fmt::format("Update {} downloaded from the {} repository failed to load! This is a "
                                               "serious error!\n\n{}",
                                               hash.ToHex(), name_, PAUSED_TEXT));
        ShowException();
    };
    if (!ReportErrors([&] { update = CreateFromNetworkBytes(bytes); }, pause)) return false;
    const std::optional<Mime> mime = GetUpdateMime(*update);
    if (!mime) {
        PauseForBadUpdate(service, fmt::format("Update {} downloaded from the {} was not a valid update--it was a "
                                               "stored object of type {}! This is a serious error!\n\n{}",
                                               hash.ToHex(), name_, update->GetSerialisableType(), PAUSED_TEXT));
        return false;
    }
    // The update is sound, so this is trouble of our own, such as a full disk.
    return ReportErrors([&] { client_.db.WriteSynchronous(action::import_update, bytes, hash, *mime); },
                        [&] {
                            service.DelayAfterError();
                            ShowText(fmt::format(
                                "While downloading updates for the {} repository, one failed to import! It will not do "
                                "any work for a little while. The error follows:",
                                name_));
                            ShowException();
                        });
}

}  // namespace tarvel::client

#include "client/gui/widgets/windows/GUIContext.h"

#include "client/controller/Controller.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/downloader/services/Downloader.h"
#include "client/gui/widgets/toolkit/BitmapManager.h"
#include "client/media/lists/MediaOptions.h"
#include "client/media/migration/MigrationQueue.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/runtime/RuntimeTopics.h"

namespace tarvel::client {

namespace {
std::atomic<GUIContext*> current{nullptr};
}

GUIContext::GUIContext(Controller& controller)
    : controller_(controller),
      media_options_(std::make_unique<MediaOptions>(controller.new_options(), controller.legacy_options())),
      duplicate_comparison_(std::make_unique<DuplicateComparison>(
          [this](const MediaResult& file) { return files().GetFilePath(file.GetHash(), file.GetMime()); })),
      migrations_(std::make_unique<MigrationQueue>(controller.workers())) {
    current = this;
}

GUIContext::~GUIContext() {
    GUIContext* self = this;
    current.compare_exchange_strong(self, nullptr);
}

GUIContext& GUIContext::Current() {
    GUIContext* context = current;
    if (!context) throw ShutdownException("The client is not running.");
    return *context;
}

bool GUIContext::Exists() {
    return current != nullptr;
}

TarvelDB& GUIContext::db() const {
    return controller_.db();
}

Publisher& GUIContext::publisher() const {
    return controller_.publisher();
}

Workers& GUIContext::workers() const {
    return controller_.workers();
}

JobSchedulers& GUIContext::schedulers() const {
    return controller_.schedulers();
}

GUIThread& GUIContext::gui_thread() const {
    return controller_.gui_thread();
}

ClientOptions& GUIContext::options() const {
    return controller_.new_options();
}

Snapshot<LegacyOptions>& GUIContext::legacy_options() const {
    return controller_.legacy_options();
}

ServicesManager& GUIContext::services() const {
    return controller_.services_manager();
}

TagCensorshipManager& GUIContext::tag_censorship() const {
    return controller_.tag_censorship_manager();
}

TagSiblingsManager& GUIContext::tag_siblings() const {
    return controller_.tag_siblings_manager();
}

TagParentsManager& GUIContext::tag_parents() const {
    return controller_.tag_parents_manager();
}

ClientFilesManager& GUIContext::files() const {
    return controller_.client_files_manager();
}

FilesMaintenanceManager& GUIContext::files_maintenance() const {
    return controller_.files_maintenance_manager();
}

FileViewingStatsManager& GUIContext::viewing_stats() const {
    return controller_.file_viewing_stats_manager();
}

UndoManager& GUIContext::undo_manager() const {
    return controller_.undo_manager();
}

APIManager& GUIContext::api_manager() const {
    return controller_.client_api_manager();
}

APIPermissionsRequest& GUIContext::api_permissions_request() const {
    return controller_.api_permissions_request();
}

PageKeys& GUIContext::page_keys() const {
    return controller_.page_keys();
}

RenderedImageCache& GUIContext::image_cache() const {
    return controller_.image_cache();
}

ThumbnailCache& GUIContext::thumbnail_cache() const {
    return controller_.thumbnail_cache();
}

BitmapManager& GUIContext::bitmaps() const {
    if (!bitmaps_) {
        bitmaps_ = std::make_shared<BitmapManager>(options());
        publisher().sub(topic::memory_maintenance_pulse, std::weak_ptr(bitmaps_), &BitmapManager::MaintainMemory);
    }
    return *bitmaps_;
}

ShortcutsManager& GUIContext::shortcuts() const {
    return controller_.shortcuts_manager();
}

Downloader& GUIContext::downloader() const {
    return controller_.downloader();
}

NetworkEngine& GUIContext::network_engine() const {
    return downloader().network_engine();
}

NetworkBandwidthManager& GUIContext::bandwidth_manager() const {
    return downloader().bandwidth_manager();
}

NetworkSessionManager& GUIContext::session_manager() const {
    return downloader().session_manager();
}

NetworkDomainManager& GUIContext::domain_manager() const {
    return downloader().domain_manager();
}

NetworkLoginManager& GUIContext::login_manager() const {
    return downloader().login_manager();
}

QuickDownloadManager& GUIContext::quick_download_manager() const {
    return controller_.quick_download_manager();
}

RepositorySync& GUIContext::repository_sync() const {
    return controller_.repository_sync();
}

void GUIContext::WriteContentUpdates(const ServiceKeysToContentUpdates& updates) const {
    std::erase_if(unwritten_, [](const auto& earlier) { return earlier.expired(); });
    unwritten_.push_back(controller_.WriteContentUpdates(updates));
}

std::vector<std::shared_ptr<const ServiceKeysToContentUpdates>> GUIContext::GetUnwrittenContentUpdates() const {
    std::vector<std::shared_ptr<const ServiceKeysToContentUpdates>> unwritten;
    for (const auto& weak : unwritten_) {
        if (auto updates = weak.lock()) unwritten.push_back(std::move(updates));
    }
    return unwritten;
}

void GUIContext::SaveOptions() const {
    db().Write(action::save_options, legacy_options().Load()->ToYaml());
}

void GUIContext::SaveClientOptions() const {
    db().Write(action::write_serialisable, StoredObject::From(options()));
}

void GUIContext::SetServices(const std::vector<ServicePtr>& services) const {
    controller_.SetServices(services);
}

void GUIContext::ResetIdleTimer() const {
    controller_.ResetIdleTimer();
}

void GUIContext::ResetPageChangeTimer() const {
    controller_.ResetPageChangeTimer();
}

std::optional<std::filesystem::path> GUIContext::GetTemporaryFolder() const {
    return controller_.GetTemporaryFolder();
}

}  // namespace tarvel::client

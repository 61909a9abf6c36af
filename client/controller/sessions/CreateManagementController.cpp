#include "client/controller/sessions/CreateManagementController.h"

#include "client/core/options/ClientOptions.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/core/services/KnownServices.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/importers/HDDImport.h"
#include "client/downloader/importers/MultipleGalleryImport.h"
#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/downloader/importers/SimpleDownloaderImport.h"
#include "client/downloader/importers/URLsImport.h"
#include "client/media/search/FileSearchContext.h"

namespace tarvel::client {

ManagementControllerPtr CreateManagementController(const ClientOptions& options, std::string page_name,
                                                   ManagementType type, ServiceKey file_service_key) {
    auto controller = std::make_shared<ManagementController>(std::move(page_name));
    controller->SetType(type);
    controller->SetKey("file_service", std::move(file_service_key));
    controller->SetVariable("media_sort", std::make_shared<MediaSort>(*options.GetDefaultSort()));
    controller->SetVariable("media_collect", std::make_shared<MediaCollect>(*options.GetDefaultCollect()));
    return controller;
}

ManagementControllerPtr CreateManagementControllerQuery(const ClientOptions& options, std::string page_name,
                                                        ServiceKey file_service_key,
                                                        std::shared_ptr<const FileSearchContext> file_search_context,
                                                        bool search_enabled) {
    auto controller =
        CreateManagementController(options, std::move(page_name), MANAGEMENT_TYPE_QUERY, std::move(file_service_key));
    controller->SetVariable("file_search_context", file_search_context);
    controller->SetVariable("search_enabled", search_enabled);
    controller->SetVariable("synchronised", true);
    return controller;
}

ManagementControllerPtr CreateManagementControllerDuplicateFilter(const ClientOptions& options) {
    auto controller = CreateManagementController(options, "duplicates", MANAGEMENT_TYPE_DUPLICATE_FILTER);
    controller->SetVariable("file_search_context", MakeSearchForEverything());
    controller->SetVariable("both_files_match", false);
    return controller;
}

ManagementControllerPtr CreateManagementControllerPetitions(const ClientOptions& options, const KnownServices& services,
                                                            const ServiceKey& petition_service_key) {
    auto service = services.FindKnownService(petition_service_key);
    if (!service) throw DataMissing("That service was not found!");
    const bool holds_files = Contains(LOCAL_FILE_SERVICES, service->type) || service->type == FILE_REPOSITORY;
    auto controller = CreateManagementController(options, service->name + " petitions", MANAGEMENT_TYPE_PETITIONS,
                                                 holds_files ? petition_service_key : COMBINED_FILE_SERVICE_KEY);
    controller->SetKey("petition_service", petition_service_key);
    return controller;
}

ManagementControllerPtr CreateManagementControllerImportGallery(const ClientOptions& options) {
    auto controller = CreateManagementController(options, "gallery", MANAGEMENT_TYPE_IMPORT_MULTIPLE_GALLERY);
    controller->SetVariable("multiple_gallery_import", std::make_shared<MultipleGalleryImport>(
                                                           NetworkDomainManager::GetDefaultGUGKeyAndName(options)));
    return controller;
}

ManagementControllerPtr CreateManagementControllerImportSimpleDownloader(const ClientOptions& options) {
    auto controller =
        CreateManagementController(options, "simple downloader", MANAGEMENT_TYPE_IMPORT_SIMPLE_DOWNLOADER);
    auto importer = std::make_shared<SimpleDownloaderImport>();
    importer->SetFormulaName(options.GetString("favourite_simple_downloader_formula"));
    controller->SetVariable("simple_downloader_import", importer);
    return controller;
}

ManagementControllerPtr CreateManagementControllerImportHDD(const ClientOptions& options,
                                                            const HDDImportRequest& request) {
    auto controller = CreateManagementController(options, "import", MANAGEMENT_TYPE_IMPORT_HDD);
    controller->SetVariable(
        "hdd_import",
        std::make_shared<HDDImport>(request.paths, request.file_import_options, request.paths_to_service_keys_to_tags,
                                    request.delete_after_success, request.modified_times));
    return controller;
}

ManagementControllerPtr CreateManagementControllerImportMultipleWatcher(const ClientOptions& options,
                                                                        std::optional<std::string> page_name,
                                                                        const std::optional<std::string>& url) {
    auto controller = CreateManagementController(options, std::move(page_name).value_or("watcher"),
                                                 MANAGEMENT_TYPE_IMPORT_MULTIPLE_WATCHER);
    controller->SetVariable("multiple_watcher_import", std::make_shared<MultipleWatcherImport>(url));
    return controller;
}

ManagementControllerPtr CreateManagementControllerImportURLs(const ClientOptions& options,
                                                             std::optional<std::string> page_name) {
    auto controller =
        CreateManagementController(options, std::move(page_name).value_or("url import"), MANAGEMENT_TYPE_IMPORT_URLS);
    controller->SetVariable("urls_import", std::make_shared<URLsImport>());
    return controller;
}

std::shared_ptr<FileSearchContext> MakeSearchForNewPage(const ClientOptions& options, const KnownServices& services,
                                                        ServiceKey file_service_key, Predicates predicates) {
    ServiceKey tag_service_key = options.GetKey("default_tag_service_search_page");
    if (!services.FindKnownService(tag_service_key)) tag_service_key = COMBINED_TAG_SERVICE_KEY;
    return std::make_shared<FileSearchContext>(std::move(file_service_key), tag_service_key, std::move(predicates));
}

std::shared_ptr<FileSearchContext> MakeSearchForEverything() {
    return std::make_shared<FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                                               Predicates{Predicate(PREDICATE_TYPE_SYSTEM_EVERYTHING)});
}

}  // namespace tarvel::client

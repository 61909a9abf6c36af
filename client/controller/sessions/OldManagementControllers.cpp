#include "client/controller/sessions/OldManagementControllers.h"

#include <fmt/format.h>

#include "client/controller/sessions/CreateManagementController.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/tags/ServiceKeysToTags.h"
#include "client/downloader/importers/HDDImport.h"
#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/downloader/importers/WatcherImport.h"
#include "client/media/search/FileSearchContext.h"

namespace tarvel::client {

namespace {

// The parts of the stored form. The values of the maps are still in their stored forms too.
struct Info {
    std::string page_name = "page";
    std::optional<ManagementType> type;
    std::map<std::string, JsonValue> keys, simples, serialisables;

    JsonValue TakeSimple(const std::string& name) {
        auto node = simples.extract(name);
        if (!node) throw SerialisationException(fmt::format("This page has no value \"{}\"!", name));
        return std::move(node.mapped());
    }
    void RenameSerialisable(const std::string& old_name, const std::string& new_name) {
        if (auto node = serialisables.extract(old_name)) serialisables[new_name] = std::move(node.mapped());
    }
};

void RebuildHDDImport(Info& info) {
    const JsonValue old_options = info.TakeSimple("advanced_import_options");
    auto options = std::make_shared<FileImportOptions>();
    options->exclude_deleted = FromJson<bool>(At(old_options, "exclude_deleted"));
    options->min_size = FromJson<std::optional<int64_t>>(At(old_options, "min_size"));
    options->min_resolution = FromJson<std::optional<FileImportOptions::Resolution>>(At(old_options, "min_resolution"));
    options->automatic_archive = FromJson<bool>(At(old_options, "automatic_archive"));

    std::vector<std::filesystem::path> paths;
    const JsonValue paths_info = info.TakeSimple("paths_info");
    for (const JsonValue& entry : AsList(paths_info)) {
        if (AsText(At(entry, 0)) != "zip") paths.emplace_back(AsText(At(entry, 1)));
    }
    std::map<std::filesystem::path, ServiceKeysToTags> paths_to_tags;
    for (auto& [path, tags] :
         FromJson<std::map<std::string, ServiceKeysToTags::Map>>(info.TakeSimple("paths_to_tags"))) {
        paths_to_tags[path] = ServiceKeysToTags(std::move(tags));
    }
    const bool delete_after_success = FromJson<bool>(info.TakeSimple("delete_after_success"));
    info.serialisables["hdd_import"] =
        HDDImport(paths, options, paths_to_tags, delete_after_success).GetSerialisableTuple();
}

void WrapSingleWatcher(Info& info) {
    auto node = info.serialisables.extract("watcher_import");
    if (!node) return;
    auto watchers = std::make_shared<MultipleWatcherImport>();
    watchers->AddWatcher(CreateFromSerialisableTuple<WatcherImport>(node.mapped()));
    info.serialisables["multiple_watcher_import"] = watchers->GetSerialisableTuple();
    info.type = MANAGEMENT_TYPE_IMPORT_MULTIPLE_WATCHER;
}

void RebuildMediaCollect(Info& info) {
    MediaCollect collect;
    if (auto node = info.simples.extract("media_collect")) {
        try {
            for (const auto& [kind, value] :
                 FromJson<std::vector<std::pair<std::string, std::string>>>(node.mapped())) {
                if (kind == "namespace") collect.namespaces.push_back(value);
                if (kind == "rating") collect.rating_service_keys.push_back(Bytes::FromHex(value));
            }
        } catch (const TarvelException&) {
            collect = {};
        }
    }
    info.serialisables["media_collect"] = collect.GetSerialisableTuple();
}

}  // namespace

JsonValue UpdateManagementControllerInfo(int version, JsonValue old_info) {
    Info info;
    if (version <= 2) {
        ReadJsonList(old_info, info.type, info.keys, info.simples, info.serialisables);
    } else {
        ReadJsonList(old_info, info.page_name, info.type, info.keys, info.simples, info.serialisables);
    }
    switch (version) {
        case 1:
            if (info.type == MANAGEMENT_TYPE_IMPORT_HDD) RebuildHDDImport(info);
            return ToJsonList(info.type, info.keys, info.simples, info.serialisables);
        case 2:  // gains the page name
            break;
        case 3:
            info.RenameSerialisable("page_of_images_import", "simple_downloader_import");
            break;
        case 4:
            info.RenameSerialisable("thread_watcher_import", "watcher_import");
            break;
        case 5:
            info.RenameSerialisable("gallery_import", "multiple_gallery_import");
            break;
        case 6:
            WrapSingleWatcher(info);
            break;
        case 7:
            info.page_name = RemoveUserPrefix(info.page_name);
            break;
        case 8:
            if (info.type != MANAGEMENT_TYPE_DUPLICATE_FILTER) break;
            info.keys.erase("duplicate_filter_file_domain");
            info.serialisables["file_search_context"] = ToJson(MakeSearchForEverything());
            info.simples["both_files_match"] = false;
            break;
        case 9:
            RebuildMediaCollect(info);
            break;
        default:
            throw SerialisationException(
                fmt::format("There is no version {} of a page's management controller!", version));
    }
    return ToJsonList(info.page_name, info.type, info.keys, info.simples, info.serialisables);
}

}  // namespace tarvel::client

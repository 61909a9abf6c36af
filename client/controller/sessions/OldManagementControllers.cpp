#include "client/controller/sessions/OldManagementControllers.h"

#include <fmt/format.h>

#include "client/controller/sessions/CreateManagementController.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/tags/ServiceKeysToTags.h"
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

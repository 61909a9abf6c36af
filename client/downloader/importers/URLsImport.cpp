#include "client/downloader/importers/URLsImport.h"

#include <unordered_set>

#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/GallerySeed.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

void URLsImport::Start(const Bytes& page_key) {
    StartFilesJob(page_key, true, "misc");
    StartGalleryJob("REPEATINGWorkOnGallery", "misc", [this] { REPEATINGWorkOnGallery(); });
    WakeGalleryJobOnLogChanges();
}

void URLsImport::PendURLs(const std::vector<std::string>& urls, const ServiceKeysToTags& service_keys_to_tags) {
    FileSeeds file_seeds;
    GallerySeeds gallery_seeds;
    for (const std::string& url : urls) {
        try {
            URLClassPtr url_class = GetImportContext().domains().GetURLClass(url);
            if (!url_class || url_class->IsPostURL() || url_class->GetURLType() == URL_TYPE_FILE) {
                file_seeds.push_back(std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, url));
                file_seeds.back()->SetFixedServiceKeysToTags(service_keys_to_tags);
            } else {
                gallery_seeds.push_back(std::make_shared<GallerySeed>(url, false));
                gallery_seeds.back()->SetFixedServiceKeysToTags(service_keys_to_tags);
            }
        } catch (const ParseException&) {
            // It is no URL.
        }
    }
    if (GetGallerySeedLog()->AddGallerySeeds(gallery_seeds) > 0) gallery_job_.WakeRepeatingJob();
    const FileSeedCachePtr cache = GetFileSeedCache();
    if (cache->AddFileSeeds(file_seeds) > 0) files_job_.WakeRepeatingJob();

    // Only here: pages that list each other would try their failures again without an end.
    FileSeeds failed;
    std::unordered_set<std::string> posts;  // those with several files, which have seeds of their own
    const auto try_again = [&](const FileSeedPtr& seed) {
        if (seed->IsSuccessful() && !seed->HasHash()) posts.insert(seed->GetData());
        if (seed->GetStatus() != STATUS_ERROR && seed->GetStatus() != STATUS_VETOED) return;
        seed->SetStatus(STATUS_UNKNOWN);
        failed.push_back(seed);
    };
    for (const FileSeedPtr& seed : file_seeds) {
        if (const FileSeedPtr known = cache->FindFileSeed(*seed)) try_again(known);
    }
    if (!posts.empty()) {
        for (const FileSeedPtr& seed : cache->GetFileSeeds()) {  // each stands behind its post
            if (posts.contains(seed->GetReferralURL().value_or(""))) try_again(seed);
        }
    }
    cache->NotifyFileSeedsUpdated(failed);
}

void URLsImport::PausePlay() {
    PausePlayFiles();
    gallery_job_.WakeRepeatingJob();
}

JsonMap URLsImport::GetAPIInfoDict(bool simple) const {
    JsonMap info;
    AddQueuesToAPIInfo(info, simple);
    info["files_paused"] = IsPaused();
    return info;
}

void URLsImport::REPEATINGWorkOnGallery() {
    WorkThroughGalleryLog([this] { return IsPaused(); }, [this](GallerySeed& seed) { WorkOnGallery(seed); });
}

void URLsImport::WorkOnGallery(GallerySeed& seed) {
    auto add = [cache = GetFileSeedCache()](const FileSeeds& seeds) {
        FileSeeds known;
        std::ranges::copy_if(seeds, std::back_inserter(known),
                             [&](const auto& seed) { return cache->HasFileSeed(*seed); });
        const FileSeedsAdded added = UpdateFileSeedCacheWithFileSeeds(*cache, seeds);
        cache->AddFileSeeds(known);  // for the fixed tags, as the page may have been sent again with others
        return added;
    };
    try {
        seed.WorkOnURL(*GetGallerySeedLog(),
                       {"download page", add, MakeGalleryHooks(seed.GetURL()), GetFileImportOptions()});
        files_job_.WakeRepeatingJob();
    } catch (const NetworkException&) {
        // The seed has recorded it. The other pages may be on other sites, so they do not wait.
    }
}

JsonValue URLsImport::GetSerialisableInfo() const {
    JsonValue log = ToJson(GetGallerySeedLog());
    JsonValue cache = ToJson(GetFileSeedCache());
    Lock lock(lock_);
    return ToStoredFields(std::move(log), std::move(cache), file_import_options_, tag_import_options_, files_paused_);
}

void URLsImport::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Lock lock(lock_);
    ReadJsonList(info, gallery_seed_log_, file_seed_cache_, file_import_options_, tag_import_options_, files_paused_);
}

std::pair<int, JsonValue> URLsImport::UpdateSerialisableInfo(int version, JsonValue old_info) {
    StoredFields fields(std::move(old_info));
    switch (version) {
        case 1:
            fields.Insert(0, GallerySeedLog().GetSerialisableTuple());
            break;
        case 2:
            fields.Insert(3, ToJson(MakeDefaultKindTagImportOptions()));
            break;
        default:
            return SerialisableBase::UpdateSerialisableInfo(version, {});
    }
    return fields.AsVersion(version + 1);
}

}  // namespace tarvel::client

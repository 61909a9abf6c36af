#pragma once

#include <string>
#include <vector>

#include "client/core/tags/ServiceKeysToTags.h"
#include "client/downloader/importers/NetworkImporter.h"
#include "client/downloader/importers/PageImporter.h"

namespace tarvel::client {

// The model of a URL import page. File and post URLs go straight to its file queue; gallery and watchable URLs are
// fetched once for the files that they list. Thread-safe like FileImporter.
class URLsImport : public Serialisable<URLsImport, SERIALISABLE_TYPE_URLS_IMPORT, 3>,
                   public NetworkImporter,
                   public PageImporter {
public:
    struct Status {
        FileSeedCacheStatus file_seed_cache_status;
        bool paused;
    };

    void Start(const Bytes& page_key) override;

    // Skips texts that are no URLs. The files get the tags whatever the tag import options say. URLs of files and posts
    // that failed or were ignored are tried again, and so are the files of a post that has several.
    void PendURLs(const std::vector<std::string>& urls, const ServiceKeysToTags& service_keys_to_tags = {});

    void PausePlay();  // both queues
    bool IsPaused() const { return FilesPaused(); }
    Status GetStatus() const { return {GetFileSeedCache()->GetStatus(), IsPaused()}; }
    std::pair<FileImportOptionsPtr, TagImportOptionsPtr> GetOptions() const {
        return {GetFileImportOptions(), GetTagImportOptions()};
    }

    bool CurrentlyWorking() const override { return HasUnpausedFileWork(); }
    std::pair<int64_t, int64_t> GetValueRange() const override { return GetFileSeedCache()->GetValueRange(); }
    JsonMap GetAPIInfoDict(bool simple) const override;

    void REPEATINGWorkOnGallery();  // one run of the gallery job

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    void WorkOnGallery(GallerySeed& seed);
};

}  // namespace tarvel::client

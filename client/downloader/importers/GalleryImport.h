#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/importers/NetworkImporter.h"

namespace tarvel::client {

// One query of a gallery downloader page: walks the pages of the search, and downloads the files that they list.
// Thread-safe like FileImporter.
class GalleryImport : public Serialisable<GalleryImport, SERIALISABLE_TYPE_GALLERY_IMPORT, 2>, public NetworkImporter {
public:
    struct Status {
        std::string gallery_status;
        std::string file_status;
        bool files_paused;
        bool gallery_paused;
    };
    struct Options {
        FileImportOptionsPtr file_import_options;
        TagImportOptionsPtr tag_import_options;
        std::optional<int64_t> file_limit;
    };

    // Throws URLClassException for a search URL without scheme or host.
    explicit GalleryImport(std::string query = "query", std::string source_name = "unknown",
                           const std::vector<std::string>& initial_search_urls = {},
                           bool start_file_queue_paused = false, bool start_gallery_queue_paused = false);

    void Start(const Bytes& page_key, bool publish_to_page);

    Bytes GetGalleryImportKey() const { return GetKey(); }
    std::string GetQueryText() const;
    std::string GetSourceName() const;
    int64_t GetCreationTime() const;

    std::optional<int64_t> GetFileLimit() const;  // of new URLs
    void SetFileLimit(std::optional<int64_t> limit);
    Options GetOptions() const { return {GetFileImportOptions(), GetTagImportOptions(), GetFileLimit()}; }
    void SetFileSeedCache(FileSeedCachePtr cache);
    void SetGallerySeedLog(GallerySeedLogPtr log);

    // These include a search that failed, or hit a file limit that was raised since.
    bool CanRetryFailed() const override;
    void RetryFailed() override;

    bool GalleryPaused() const;
    void PausePlayGallery();
    bool GalleryFinished() const { return !GetGallerySeedLog()->WorkToDo(); }
    bool CurrentlyWorking() const { return HasUnpausedFileWork(); }

    std::string GetCurrentAction() const;
    std::string GetGalleryStatus() const { return GetStatus().gallery_status; }
    Status GetStatus() const;  // during a delay, both texts describe it
    std::pair<int64_t, int64_t> GetValueRange() const { return GetFileSeedCache()->GetValueRange(); }
    JsonMap GetAPIInfoDict(bool simple) const override;

    void REPEATINGWorkOnGallery();  // one run of the gallery job

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    void WorkOnGallery(GallerySeed& seed);
    GallerySeedPtr GetFailedPage() const REQUIRES(lock_);   // that ended the search. Else null
    GallerySeedPtr GetPageToRetry() const REQUIRES(lock_);  // null also while the file limit leaves no room
    bool IsAtFileLimit() const REQUIRES(lock_);
    std::optional<int64_t> GetRemainingFileLimit() const;

    int64_t creation_time_ GUARDED_BY(lock_);
    std::string query_ GUARDED_BY(lock_);
    std::string source_name_ GUARDED_BY(lock_);
    int64_t current_page_index_ GUARDED_BY(lock_) = 0;
    int64_t num_urls_found_ GUARDED_BY(lock_) = 0;
    int64_t num_new_urls_found_ GUARDED_BY(lock_) = 0;
    std::optional<int64_t> file_limit_ GUARDED_BY(lock_);
    bool gallery_paused_ GUARDED_BY(lock_);
};
using GalleryImportPtr = std::shared_ptr<GalleryImport>;

}  // namespace tarvel::client

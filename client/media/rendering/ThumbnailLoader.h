#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_set>

#include "client/core/options/LegacyOptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/files/images/PixelArray.h"

namespace tarvel::client {

class ClientFilesManager;
class ClientOptions;
class FilesMaintenanceManager;
class MediaResult;

// Reads thumbnails from the file store at the size in the user's options, and repairs those that are damaged or of the
// wrong size. Only the first failure of a session is shown; later ones are logged. Thread-safe. Its operations wait for
// the disk and the database.
class ThumbnailLoader {
public:
    using MediaResultPtr = std::shared_ptr<MediaResult>;

    struct Result {
        PixelArray pixels;                // empty when there is no usable thumbnail
        bool needs_regeneration = false;  // the stored thumbnail is too small and was scaled up
    };

    // All must outlive it.
    ThumbnailLoader(const ClientOptions& options, const LegacyOptionsSnapshot& legacy_options,
                    ClientFilesManager& files, FilesMaintenanceManager& maintenance)
        : options_(options), legacy_options_(legacy_options), files_(files), maintenance_(maintenance) {}

    Result Load(const MediaResultPtr& file);
    void Regenerate(const MediaResultPtr& file);  // for a thumbnail that Load found too small

    Resolution GetBoundingBox() const;

private:
    PixelArray Read(const MediaResultPtr& file);
    PixelArray Shrink(const MediaResult& file, const PixelArray& pixels, Resolution expected);
    bool MayRegenerate(const Hash& hash);
    template <class Work>
    bool Attempt(const MediaResult& file, std::string_view summary_format, const Work& work);
    void ReportError(const std::string& summary);

    const ClientOptions& options_;
    const LegacyOptionsSnapshot& legacy_options_;
    ClientFilesManager& files_;
    FilesMaintenanceManager& maintenance_;
    std::atomic<bool> error_occurred_{false};

    // A regenerated thumbnail is loaded again. This record keeps one that is still wrong from being regenerated without
    // end.
    Mutex lock_;
    Resolution regenerated_for_ GUARDED_BY(lock_);
    std::unordered_set<Hash> regenerated_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/media/results/MediaResult.h"
#include "foundation/base/Mutex.h"
#include "foundation/files/images/ImageHandling.h"

namespace tarvel::client {

// What each advantage counts; the options "duplicate_comparison_score_...".
struct DuplicateScores {
    int higher_jpeg_quality = 10;
    int much_higher_jpeg_quality = 20;
    int higher_filesize = 10;
    int much_higher_filesize = 20;
    int higher_resolution = 20;
    int much_higher_resolution = 50;
    int more_tags = 8;
    int older = 4;
};

// Says how two similar files differ, for somebody who decides which to keep. It looks into the files of images, and
// remembers what it found there. Any thread may ask.
class DuplicateComparison {
public:
    struct Statement {
        const char* key;  // "filesize", "resolution", "ratio", "mime", "num_tags", "time_imported", "jpeg_quality" or
                          // "pixel_duplicates"
        std::string text;
        int score;  // above 0: speaks for the shown file
    };

    // The function finds the bytes of a file.
    using GetPath = std::function<std::filesystem::path(const MediaResult&)>;
    explicit DuplicateComparison(GetPath get_path) : get_path_(std::move(get_path)) {}

    // Throws what reading an image throws.
    std::vector<Statement> GetDuplicateComparisonStatements(const MediaResult& shown, const MediaResult& comparison,
                                                            const DuplicateScores& scores);
    int GetDuplicateComparisonScore(const MediaResult& shown, const MediaResult& comparison,
                                    const DuplicateScores& scores);

    void ClearCaches();

private:
    JPEGQuality GetJPEGQuality(const MediaResult& file);
    Bytes GetPixelHash(const MediaResult& file);

    const GetPath get_path_;
    Mutex lock_;
    std::unordered_map<Hash, JPEGQuality> jpeg_qualities_ GUARDED_BY(lock_);
    std::unordered_map<Hash, Bytes> pixel_hashes_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "client/downloader/seeds/ImportTopics.h"
#include "client/media/store/ClientFilesManager.h"

namespace tarvel::client {

// Finds, in one scan of an import folder, the queued files that another file has replaced since they were worked, or
// that were incomplete then. Used on the importer's thread.
//
// An imported file is worked with its modification time as the seed's source time, and with its size, as some cameras
// have no clock. Another time alone is no proof: FAT drives shift their times with daylight saving. So the content
// decides wherever the seed has its hash, and a file that is the same keeps its status, whatever has become of it in
// the library. So does one into which another program has written a rating or keywords. A file whose import failed
// though it was not to blame, as on a full disk, is found again by each scan.
class ChangedSources {
public:
    // Stores by what to know the seed's file again, which had this stamp before it was worked. That is no time for a
    // file that was written at that moment, since it may change within the same second.
    static void StoreStamp(FileSeed& seed, const std::optional<FileStamp>& stamp);

    void Look(const FileSeedPtr& seed);  // only at the file's time and size

    // Reads those of the files that may have changed, and returns the seeds of those that have. It stores the stamps of
    // the others. Files that it does not come to when it is cancelled are found again by the next scan.
    FileSeeds Find(const std::function<void(size_t number, size_t total)>& progress,
                   const std::function<bool()>& is_cancelled);

private:
    struct Suspect {
        FileSeedPtr seed;
        FileStamp stamp;
    };

    // Of an older version, which stored no times, or no sizes. Files that were replaced are told by their size.
    void CompareSizes(const std::function<bool()>& is_cancelled);

    std::vector<Suspect> without_stamp_;
    std::vector<Suspect> suspects_;
    FileSeeds changed_;
};

}  // namespace tarvel::client

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/network/NetworkJobPresentationContext.h"
#include "client/downloader/parsing/ParseResults.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/SeedWork.h"

// What all importers share. Any thread may call these functions.

namespace tarvel::client {

class FileSeedCache;

enum CheckerStatus : int {
    CHECKER_STATUS_OK = 0,
    CHECKER_STATUS_DEAD = 1,  // too few new files
    CHECKER_STATUS_404 = 2,   // watchers only
};

// Seconds.
inline constexpr double REPEATING_JOB_TYPICAL_PERIOD = 30;
inline constexpr double DID_SUBSTANTIAL_FILE_WORK_MINIMUM_SLEEP_TIME = 0.1;
inline constexpr int64_t PAGE_BANDWIDTH_OVERRIDE_DELAY = 30;  // listings shift while their next page waits

double GetRepeatingJobInitialDelay();

// Whether the page is gone or the client is ending.
bool PageImporterShouldStopWorking(const Bytes& page_key);

// A seed for each distinct and valid URL that the results want downloaded, in the order of the page.
FileSeeds ConvertAllParseResultsToFileSeeds(const AllParseResults& all_results, const std::string& source_url,
                                            const FileImportOptions& file_import_options);

// What an importer did with the file seeds of a gallery page.
struct FileSeedsAdded {
    int64_t num_added = 0;
    int64_t num_already_in = 0;
    bool can_search_for_more_files = true;
    std::string stop_reason = {};
    bool operator==(const FileSeedsAdded&) const = default;
};
FileSeedsAdded UpdateFileSeedCacheWithFileSeeds(FileSeedCache& cache, const FileSeeds& seeds,
                                                std::optional<int64_t> max_new_urls_allowed = std::nullopt);

void PublishPresentationHashes(const std::string& publishing_label, const std::vector<Hash>& hashes,
                               bool publish_to_popup_button, bool publish_files_to_page);

// Both show the running job in the job key's popup. Between jobs, the second keeps the room for it.
NetworkJobPresentationContextFactory GenerateSinglePopupNetworkJobPresentationContextFactory(JobKeyPtr job_key);
NetworkJobPresentationContextFactory GenerateMultiplePopupNetworkJobPresentationContextFactory(JobKeyPtr job_key);

// Download URLs straight into the library, on a worker, and report to the job key's popup. The first throws its error;
// the second counts errors and goes on. Without a factory, the jobs are GET requests that override the bandwidth rules:
// the first after 30 seconds, the second at once.
void THREADDownloadURL(const JobKeyPtr& job_key, const std::string& url, const std::string& url_string,
                       NetworkJobFactory make_job = {});
void THREADDownloadURLs(const JobKeyPtr& job_key, const std::vector<std::string>& urls, const std::string& title,
                        NetworkJobFactory make_job = {});

}  // namespace tarvel::client

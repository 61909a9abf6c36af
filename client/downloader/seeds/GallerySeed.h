#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "client/core/tags/ServiceKeysToTags.h"
#include "client/downloader/parsing/ParseResults.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/Importing.h"
#include "client/downloader/seeds/SeedWork.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

class GallerySeedLog;

// One page of search results, one check of a thread, or another listing to fetch and parse. Seeds with the same URL and
// creation time are equal.
//
// Thread-safe like FileSeed. Whoever changes the status of a queued seed then calls
// GallerySeedLog::NotifyGallerySeedsUpdated.
class GallerySeed : public Serialisable<GallerySeed, SERIALISABLE_TYPE_GALLERY_SEED, 2> {
public:
    // What a list shows of a seed.
    struct Summary {
        std::string url;
        int64_t created = 0;
        int64_t modified = 0;
        ImportStatus status = STATUS_UNKNOWN;
        std::string note;
    };

    // What the importer wants done with the page.
    struct Work {
        std::string gallery_token_name;
        std::function<FileSeedsAdded(const FileSeeds&)> file_seeds_callable;
        SeedHooks hooks;
        FileImportOptionsPtr file_import_options;
        std::function<void(const std::string&)> title_hook = [](const std::string&) {};
        // Shared by the pages of one run, which skip them. If null, a run is a seed and the pages that it leads to.
        std::set<std::string>* gallery_urls_seen_before = nullptr;
    };

    struct Result {
        int64_t num_urls_added = 0;
        int64_t num_urls_already_in_file_seed_cache = 0;
        int64_t num_urls_total = 0;
        bool is_over = false;  // a later page, of which the site's definition says that it lists nothing
        bool added_new_gallery_pages = false;
        std::string stop_reason;
        bool cancelled = false;           // the user cancelled the download
        Refusal refusal = Refusal::NONE;  // GONE: status 404. REFUSED: 403. HOST: the seed stays queued
    };

    GallerySeed();  // for loading
    // Normalises the URL. Throws URLClassException when it has no scheme or host.
    explicit GallerySeed(const std::string& url, bool can_generate_more_pages = true);
    explicit GallerySeed(Summary summary);  // as it stands. Records what became of a URL, also of one that is none

    Summary GetSummary() const;
    std::string GetURL() const;
    std::string GetIdentity() const;  // the same for equal seeds
    ImportStatus GetStatus() const;
    std::string GetNote() const;
    int64_t GetCreated() const;
    // Whether the files of the page may have been missed. Status 404 and an empty list are no refusal: some sites
    // answer so past their last page.
    bool WasRefused() const;
    int GetPageNumber() const;  // in its run, from 1. Not stored
    JsonMap GetAPIInfoDict(bool simple) const;
    friend bool operator==(const GallerySeed& a, const GallerySeed& b) { return a.GetIdentity() == b.GetIdentity(); }

    void SetStatus(ImportStatus status, std::string note = {});
    void SetStatus(ImportStatus status, std::exception_ptr error);  // also logs the error
    void SetReferralURL(std::string url);
    void SetFixedServiceKeysToTags(ServiceKeysToTags tags);  // for all seeds that come from this one
    void ForceNextPageURLGeneration();                       // even if the page has nothing new
    GallerySeedPtr GenerateRestartedDuplicate(bool can_generate_more_pages) const;

    // Fetches and parses the page, hands its file seeds to the importer and appends the next pages to the log. Records
    // every failure on the seed and notifies the log; a NetworkException other than 403 and 404 is then thrown, too. A
    // ShutdownException leaves the seed unchanged. One whose site is busy stays unknown, and is then the last of the
    // log.
    Result WorkOnURL(GallerySeedLog& log, const Work& work);

    // A job like the one that the seed will make, for questions about logins.
    NetworkJobPtr GetExampleNetworkJob(const NetworkJobFactory& factory) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    struct State : Summary {
        bool can_generate_more_pages = true;
        ServiceKeysToTags fixed_service_keys_to_tags;
        std::optional<std::string> referral_url;
        bool force_next_page_url_generation = false;  // not stored
        int page_number = 1;                          // not stored
        // Shared with the seeds of the next pages. Only the importer's worker uses the set. Not stored.
        std::shared_ptr<std::set<std::string>> gallery_urls_seen = std::make_shared<std::set<std::string>>();
    };
    class Visit;

    State GetState() const;
    void ContinueRun(const State& previous_page);

    mutable Mutex lock_;
    State state_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client

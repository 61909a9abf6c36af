#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/tags/ServiceKeysToTags.h"
#include "client/downloader/parsing/ParseResults.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/SeedWork.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/ContentUpdate.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

class FileSeedCache;
class ImportsAhead;
struct ImportFileStatus;

enum FileSeedType : int {
    FILE_SEED_TYPE_HDD = 0,  // the data is a path, in the file system's own bytes
    FILE_SEED_TYPE_URL = 1,
};

// One item of an import queue: a path or a URL, with all that its importer has learned about it. Seeds with the same
// type and data are equal.
//
// Thread-safe: one importer thread works on it while the GUI thread, the client API and session saves read it. Its lock
// is never held during another call. Whoever changes the status of a queued seed then calls
// FileSeedCache::NotifyFileSeedsUpdated.
class FileSeed : public Serialisable<FileSeed, SERIALISABLE_TYPE_FILE_SEED, 3> {
public:
    // What a list shows of a seed.
    struct Summary {
        FileSeedType file_seed_type = FILE_SEED_TYPE_URL;
        std::string file_seed_data = {};
        int64_t created = 0;
        int64_t modified = 0;
        std::optional<int64_t> source_time = {};  // when the source published the file
        ImportStatus status = STATUS_UNKNOWN;
        std::string note = {};
    };

    struct Prediction {
        bool should_download_metadata = false;
        bool should_download_file = false;
        bool should_repeat_tags = false;  // a known file gets the tags again that it got from the same URLs
    };

    explicit FileSeed(FileSeedType type = FILE_SEED_TYPE_URL, std::string data = "https://example.com/file");
    explicit FileSeed(Summary summary);

    // ---- reading

    Summary GetSummary() const;
    FileSeedType GetType() const;
    std::string GetData() const;
    std::string GetIdentity() const { return MakeIdentity(GetType(), GetData()); }  // the same for equal seeds
    ImportStatus GetStatus() const;
    std::string GetNote() const;
    std::optional<std::string> GetReferralURL() const;  // of the page or post that listed it
    int64_t GetCreated() const;
    int64_t GetSourceTimestamp() const;  // the source time, or else 30 seconds before the seed was made
    std::optional<Hash> GetHash() const;
    bool HasHash() const { return GetHash().has_value(); }
    // What GetContentHash returned for a path that was imported. Empty: it is not known.
    Bytes GetContentHash() const;
    std::optional<bool> HasSourceSize(int64_t size) const;  // nothing when none is known
    bool IsDeleted() const { return GetStatus() == STATUS_DELETED; }
    bool IsSuccessful() const;  // new, or already in the database
    // Whether its work ended by an error that says nothing about the file of a path, such as a full disk.
    bool HadFault() const;
    bool WasPutOff() const;  // it is queued again after an attempt, of which its note tells
    bool IsAPostURL() const;
    JsonMap GetAPIInfoDict(bool simple) const;

    // The identities under which a queue may hold this item: for a URL, those of all its spellings. Throws
    // URLClassException for a URL without scheme or host.
    std::vector<std::string> GetSearchIdentities() const;

    friend bool operator==(const FileSeed& a, const FileSeed& b) { return a.GetIdentity() == b.GetIdentity(); }

    // ---- changing

    void AddParseResults(const ParseResults& results, const FileImportOptions& file_import_options);
    void AddTags(const std::set<std::string>& tags);
    void AddURL(const std::string& url);  // unless it may not be associated with files
    void SetReferralURL(std::string url);
    void SetFixedServiceKeysToTags(ServiceKeysToTags tags);  // the file gets them whatever the tag import options say
    // Of another seed for the same file. Returns whether this one is to be worked on again for them.
    bool TakeFixedTagsOf(const FileSeed& other);
    void SetHash(const std::optional<Hash>& hash);
    void SetContentHash(const Bytes& hash);
    void SetSourceTime(std::optional<int64_t> time);
    void SetSourceSize(int64_t size);  // of a path's file when it was worked
    void SetStatus(ImportStatus status, std::string note = {});
    void SetStatus(ImportStatus status, std::exception_ptr error);  // also logs the error
    // While an importer has yet to delete the original, the seed is stored as unknown: the next start imports it again.
    void SetUnfinished(bool is_unfinished);
    // What may tell about the user: the note, which quotes the answers of sites, and the query of the referral URL.
    void RemovePrivateTexts();
    void Normalise();  // changes the identity, so not while the seed is queued. Throws URLClassException

    // ---- working, on the importer's thread. These wait for the database, the disk and the network.

    // Whether the library knows the file by its URLs or hashes. If so, an unknown seed takes that status.
    Prediction PredictPreImportStatus(const FileImportOptions& file_import_options,
                                      const TagImportOptions& tag_import_options,
                                      const std::optional<std::string>& file_url = std::nullopt);

    // Whether the library knows the file and the seed will make no request.
    bool IsKnown(const FileImportOptions& file_import_options, const TagImportOptionsPtr& tag_import_options) const;

    // These two record every failure on the seed and notify the cache. They only throw ShutdownException, and a seed
    // whose work it interrupts is unknown again. So is one whose site is busy, and it is then the last of the cache.
    Refusal WorkOnURL(FileSeedCache& cache, const SeedHooks& hooks, const FileImportOptionsPtr& file_import_options,
                      const TagImportOptionsPtr& tag_import_options);
    // The last argument, if there is one, prepares the next files of the cache meanwhile.
    void ImportPath(FileSeedCache& cache, const FileImportOptionsPtr& file_import_options,
                    const std::optional<std::vector<Mime>>& limited_mimes = std::nullopt,
                    ImportsAhead* imports_ahead = nullptr);

    // These throw their failures.
    void DownloadAndImportRawFile(const std::string& file_url, const FileImportOptionsPtr& file_import_options,
                                  const SeedHooks& hooks, bool override_bandwidth = false);
    void Import(const std::filesystem::path& temp_path, const FileImportOptionsPtr& file_import_options);
    // Writes the URLs and fixed tags and, with options, the parsed tags.
    void WriteContentUpdates(const TagImportOptions* tag_import_options = nullptr);
    // Writes only the additional tags of these options.
    void WriteAdditionalTags(const TagImportOptions& tag_import_options);

    // Reads the database unless the inbox state is given or does not matter.
    bool ShouldPresent(const FileImportOptions& file_import_options, std::optional<bool> in_inbox = std::nullopt) const;
    void PresentToPage(const Bytes& page_key) const;

    // A job like the first one that the seed will make, for questions about bandwidth and logins.
    NetworkJobPtr GetExampleNetworkJob(const NetworkJobFactory& factory) const;
    // Whether `must_wait` holds for the seed's first request (step 0), or for that of its post's file (1), which may
    // lie on another host. That is known once it was tried. Throws URLClassException for a URL without scheme or host.
    bool MustWait(const NetworkJobFactory& factory,
                  const std::function<bool(const NetworkJob& job, size_t step)>& must_wait) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    struct State : Summary {
        std::optional<std::string> referral_url;
        ServiceKeysToTags fixed_service_keys_to_tags;
        std::set<std::string> urls;  // to associate with the file
        std::set<std::string> tags;
        std::vector<std::pair<std::string, Bytes>> hashes;  // by kind, in the order in which they were learned
        bool is_unfinished = false;                         // not stored
    };

    std::optional<Bytes> FindHash(std::string_view kind) const;
    void StoreHash(const std::string& kind, const Bytes& hash);
    static std::string MakeIdentity(FileSeedType type, const std::string& data);
    State GetState() const;
    void AddAssociableURLs(const std::vector<std::string>& urls);
    std::set<std::string> GetURLsToAssociate() const;
    bool FileHasAllURLs() const;  // also false when there are none to associate
    ServiceKeysToContentUpdates GetTagUpdates(const TagImportOptions& options, const Hash& hash,
                                              const std::set<std::string>& parsed_tags) const;
    void WriteTagsThatNeverCame(const TagImportOptions& tag_import_options);

    ImportFileStatus GetPreImportStatusPredictionURL(const FileImportOptions& options,
                                                     const std::optional<std::string>& file_url) const;
    ImportFileStatus GetPreImportStatusPredictionHash(const FileImportOptions& options) const;
    TagImportOptionsPtr SettleTagImportOptions(const TagImportOptionsPtr& options) const;
    // Returns the prediction for the file that the page names, if it names one.
    Prediction WorkOnPostURL(FileSeedCache& cache, const SeedHooks& hooks,
                             const FileImportOptionsPtr& file_import_options,
                             const TagImportOptions& tag_import_options);
    FileSeeds MakeChildrenFromResults(const AllParseResults& all_results, const FileImportOptions& options) const;
    FileSeeds MakeChildrenFromURLs(const std::vector<std::string>& urls) const;
    void HandOverToChildren(FileSeedCache& cache, FileSeeds children);
    void CopyAndImportPath(const FileImportOptionsPtr& options, const std::optional<std::vector<Mime>>& limited_mimes,
                           ImportsAhead* imports_ahead);
    void SetOutcome(const ImportFileStatus& outcome);
    void ResetIfShutdown(FileSeedCache& cache);
    void Announce(FileSeedCache& cache) const;

    mutable Mutex lock_;
    State state_ GUARDED_BY(lock_);
};

// Those of the URLs that may be associated with files, in their normal forms.
std::set<std::string> FilterAssociableURLs(const std::set<std::string>& urls);

}  // namespace tarvel::client

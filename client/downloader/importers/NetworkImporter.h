#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "client/downloader/importers/FileImporter.h"
#include "client/downloader/seeds/GallerySeedLog.h"
#include "client/downloader/seeds/SeedWork.h"

namespace tarvel::client {

// Base of the page importers that download. Beside the files job they have a gallery job, which fetches the pages that
// fill the file queue, and a log of those pages. Thread-safe like FileImporter.
class NetworkImporter : public FileImporter {
public:
    virtual JsonMap GetAPIInfoDict(bool simple) const = 0;

    Bytes GetKey() const;  // names the importer and its network context
    GallerySeedLogPtr GetGallerySeedLog() const;
    TagImportOptionsPtr GetTagImportOptions() const;
    void SetTagImportOptions(TagImportOptionsPtr options);

    // The running jobs for a file and for a page. Either may be null.
    std::pair<NetworkJobPtr, NetworkJobPtr> GetNetworkJobs() const;

protected:
    void StartGalleryJob(std::string name, std::string thread_slot, std::function<void()> work);

    // For importers whose log is a queue: one run of the gallery job, which fetches the unknown pages in order.
    void WorkThroughGalleryLog(const std::function<bool()>& is_paused, const std::function<void(GallerySeed&)>& work);
    void WakeGalleryJobOnLogChanges();

    bool PassesGates(ImporterJob& job) override;  // also: no delay is in force, and the engine is not busy
    FileSeedPtr ChooseNextFile() const override;  // prefers those whose site need not wait
    void WorkOnFile(FileSeed& seed) override;

    virtual NetworkJobPtr MakeNetworkJob(const std::string& url, NetworkJobArguments arguments) const;
    SeedHooks MakeGalleryHooks(const std::string& url);  // they set gallery_status_ and the page job
    void SetGalleryStatus(const std::string& text);

    void DelayAfterNetworkError(const std::exception& error);
    bool IsDelayed() const REQUIRES(lock_);  // no longer than a delay can last, whatever the clock was then

    // Removes the log entries of downloads that a closing client interrupted, for importers that never resume them.
    void ForgetUnfinishedGallerySeeds();
    void AddQueuesToAPIInfo(JsonMap& info, bool simple) const;

    ImporterJob gallery_job_;

    Bytes key_ GUARDED_BY(lock_) = GenerateKey();
    GallerySeedLogPtr gallery_seed_log_ GUARDED_BY(lock_) = std::make_shared<GallerySeedLog>();
    TagImportOptionsPtr tag_import_options_ GUARDED_BY(lock_) = MakeDefaultKindTagImportOptions();
    std::string gallery_status_ GUARDED_BY(lock_);
    int64_t no_work_until_ GUARDED_BY(lock_) = 0;
    std::string no_work_until_reason_ GUARDED_BY(lock_);

private:
    enum JobKind { FILE_JOB, GALLERY_JOB };
    SeedHooks MakeHooks(JobKind kind, StatusHook status_hook);

    // One queue may be for many sites. While the next seed has to wait, another site's goes first.
    template <class Seed>
    bool MustWait(const Seed& seed) const;
    template <class SeedPtr>
    SeedPtr FindFreeSeed(const std::vector<SeedPtr>& seeds, const std::string& other_than_url) const;
    template <class SeedPtr, class GetSeeds>
    SeedPtr PreferFreeSeed(const SeedPtr& next, const GetSeeds& get_seeds) const;

    // Those need no request, so they do not wait with the file that does.
    void WorkOnKnownFiles(const FileSeeds& seeds);

    NetworkJobPtr network_jobs_[2] GUARDED_BY(lock_);  // by JobKind
    std::set<FileSeedPtr> files_looked_up_;            // by WorkOnKnownFiles; for the files job alone
};

}  // namespace tarvel::client

#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/importers/ImporterJob.h"
#include "client/downloader/seeds/FileSeedCache.h"
#include "client/downloader/seeds/ImportContext.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

// Base of the importers that work through one file queue for a page. It runs the files job: while the queue has work
// and nothing pauses it, the job imports the next file and presents it to the page.
//
// It must be owned by a shared_ptr. Thread-safe. Session saves take the lock on other threads, so it is never held
// while the importer waits for anything; only the operations that say so read the database.
class FileImporter : public std::enable_shared_from_this<FileImporter> {
public:
    virtual ~FileImporter() = default;

    FileSeedCachePtr GetFileSeedCache() const;
    FileImportOptionsPtr GetFileImportOptions() const;
    void SetFileImportOptions(FileImportOptionsPtr options);

    bool FilesPaused() const;
    void PausePlayFiles();
    bool HasUnpausedFileWork() const;
    virtual bool CanRetryFailed() const;
    virtual void RetryFailed();

    void PublishToPage(bool publish);
    void Repage(const Bytes& page_key);
    bool IsStarted() const;

    std::vector<Hash> GetHashes() const;
    std::vector<Hash> GetPresentedHashes() const;  // reads the database
    std::vector<Hash> GetNewHashes() const;        // reads the database

    virtual void REPEATINGWorkOnFiles();  // one run of the files job

protected:
    FileImporter();

    void StartFilesJob(const Bytes& page_key, bool publish_to_page, std::string thread_slot);
    // Wakes the job when what paused it may be over: an option, or the page was closed.
    void WakeAfterPause(ImporterJob& job);

    // Whether the job may do its next unit of work as far as the page and the client are concerned. Cancels the job
    // when the page is gone.
    virtual bool PassesGates(ImporterJob& job);
    bool IsPageOpen() const;

    // The file to work on next. Null when there is none.
    virtual FileSeedPtr ChooseNextFile() const { return GetFileSeedCache()->GetNextFileSeed(STATUS_UNKNOWN); }
    // Does what can be done for the seed while the windows catch up with the one before. Nothing of it is recorded.
    virtual void PrepareFile(const FileSeed& /*seed*/) {}
    virtual void WorkOnFile(FileSeed& seed) = 0;
    bool MayWorkOnFiles();  // nothing pauses the job
    void DoFileUnit(FileSeed& seed);
    void SetFileStatus(const std::string& text);
    // To be called when the client could not store a file. If the library's disk is full or away, that says nothing
    // about the file: it stays queued behind the others, and this returns true. The job goes on once there is room.
    bool PutOffWithoutRoom(const FileSeed& seed);

    ImporterJob files_job_;

    mutable Mutex lock_;
    FileSeedCachePtr file_seed_cache_ GUARDED_BY(lock_) = std::make_shared<FileSeedCache>();
    FileImportOptionsPtr file_import_options_ GUARDED_BY(lock_);
    bool files_paused_ GUARDED_BY(lock_) = false;
    std::string file_status_ GUARDED_BY(lock_);

private:
    Bytes GetPageKey() const;
    FileSeedPtr GetNextFile();  // null when there is none, or something pauses the job

    Bytes page_key_ GUARDED_BY(lock_){"initialising page key"};
    bool publish_to_page_ GUARDED_BY(lock_) = false;
    bool started_ GUARDED_BY(lock_) = false;

    // Held while a page waits. The first one tells the user for all.
    class WaitForRoom {
    public:
        explicit WaitForRoom(const std::string& reason);
        ~WaitForRoom() { --count_; }
        WaitForRoom(const WaitForRoom&) = delete;
        WaitForRoom& operator=(const WaitForRoom&) = delete;

    private:
        static std::atomic<int> count_;
    };
    // For the files job alone.
    std::optional<std::string> no_room_;  // why the last file was put off, if it was
    std::optional<WaitForRoom> wait_for_room_;
};

}  // namespace tarvel::client

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/importers/NetworkImporter.h"
#include "client/downloader/importers/PageImporter.h"

namespace tarvel::client {

class SimpleDownloaderParsingFormula;

// A page to fetch, and the formula that finds the file links on it.
struct SimpleDownloaderJob {
    std::string url;
    std::shared_ptr<const SimpleDownloaderParsingFormula> formula;

    bool operator==(const SimpleDownloaderJob& other) const;  // formulae are compared by their contents
    JsonValue ToJson() const;
    static SimpleDownloaderJob FromJson(const JsonValue& value);
};

// The model of a simple downloader page: fetches the pages of its jobs, and downloads the files that they link to.
// Thread-safe like FileImporter.
class SimpleDownloaderImport
    : public Serialisable<SimpleDownloaderImport, SERIALISABLE_TYPE_SIMPLE_DOWNLOADER_IMPORT, 5>,
      public NetworkImporter,
      public PageImporter {
public:
    struct Status {
        std::vector<SimpleDownloaderJob> pending_jobs;  // without the one that is running
        std::string parser_status;
        std::string current_action;
        bool queue_paused;
        bool files_paused;
    };

    SimpleDownloaderImport();
    void Start(const Bytes& page_key) override;

    void PendJob(const SimpleDownloaderJob& job);  // unless an equal one is pending
    void AdvanceJob(const SimpleDownloaderJob& job);
    void DelayJob(const SimpleDownloaderJob& job);
    void DeleteJob(const SimpleDownloaderJob& job);
    void PausePlayQueue();
    Status GetStatus() const;

    // The formula that the page preselects.
    std::string GetFormulaName() const;
    void SetFormulaName(std::string name);

    bool CurrentlyWorking() const override;
    std::pair<int64_t, int64_t> GetValueRange() const override { return GetFileSeedCache()->GetValueRange(); }
    JsonMap GetAPIInfoDict(bool simple) const override;

    void REPEATINGWorkOnQueue();  // one run of the job that fetches pages

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    std::optional<SimpleDownloaderJob> TakeNextJob();
    void WorkOnJob(const SimpleDownloaderJob& job);
    std::string FetchAndParse(const SimpleDownloaderJob& job);

    std::vector<SimpleDownloaderJob> pending_jobs_ GUARDED_BY(lock_);
    // Stored in front of the pending ones, so that a client that closes meanwhile fetches the page at its next start.
    std::optional<SimpleDownloaderJob> running_job_ GUARDED_BY(lock_);
    std::string formula_name_ GUARDED_BY(lock_);
    bool queue_paused_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel::client

#pragma once

#include <string>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/services/RepositorySync.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

class RepositoryUpdateRows;

// One processing pass of one repository: all definitions that wait, then all content, in slices of limited time so that
// the database stays free for the user. An update that is left half done is begun again by the next pass, which is
// harmless. The caller holds the repository's processing lock.
class RepositorySync::Processing {
public:
    Processing(RepositorySync& sync, const ServiceRepository& service, MaintenanceMode mode,
               std::optional<int64_t> stop_time);

    bool Run();  // returns whether anything was processed

private:
    // The definitions, or the content.
    struct Stage {
        Mime mime;
        const char* row_name;
        const std::vector<Hash>& hashes;
        bool needs_analysis;  // the tables were empty, so SQLite has no statistics for them
        int64_t num_rows = 0;
    };
    struct Update {
        std::shared_ptr<RepositoryUpdateRows> rows;
        int64_t num_rows;
    };

    // These return false when the pass has to stop.
    bool ProcessStage(Stage stage);
    bool ProcessUpdate(Stage& stage, const Hash& hash);

    void ProcessAll();
    Update LoadUpdate(const Hash& hash, Mime mime);
    void Analyze(Stage& stage);
    bool MustStop();
    void Finish();

    RepositorySync& sync_;
    const ImportContext& client_;
    const ServiceKey service_key_;
    const std::string name_;
    const std::string title_;
    const MaintenanceMode mode_;
    const std::optional<int64_t> stop_time_;
    State& state_;
    const JobKeyPtr job_key_;

    int64_t num_updates_ = 0;
    int64_t num_updates_done_ = 0;
    bool did_work_ = false;
    bool changed_siblings_ = false;
    bool changed_parents_ = false;
};

}  // namespace tarvel::client

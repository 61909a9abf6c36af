#pragma once

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/db_actions/MaintenanceActions.h"

namespace tarvel::client {

class BetterStaticText;
class FileSearchContext;

// Shows the queue of file maintenance by job type, runs or clears it, and queues jobs for the files of a search. All
// work happens on workers. GUI thread only.
class ReviewFileMaintenance : public ReviewPanel {
public:
    ReviewFileMaintenance(wxWindow* parent, GUIContext& context);

private:
    using JobCount = std::pair<FileMaintenanceJobType, int64_t>;

    wxWindow* MakeScheduledWorkPage(wxWindow* parent);
    wxWindow* MakeNewWorkPage(wxWindow* parent);
    wxWindow* MakeSearchBox(wxWindow* parent);
    wxWindow* MakeAddJobBox(wxWindow* parent);

    void RefreshWorkDue();
    std::vector<FileMaintenanceJobType> GetSelectedJobTypes() const;
    void ClearSelectedWork();
    void DoWork(std::vector<FileMaintenanceJobType> job_types);  // none: all

    // Selects the files of a search. The button is disabled meanwhile; `status` may be null.
    void SelectFiles(std::shared_ptr<FileSearchContext> search, wxWindow* button, BetterStaticText* status);
    void SeeDescription();
    void AddJob();

    GUIContext& context_;
    std::vector<HashId> hash_ids_;

    BetterListCtrl<JobCount, &JobCount::first>* jobs_;
    wxWindow* search_button_;
    wxWindow* update_files_button_;
    BetterStaticText* selection_text_;
    BetterChoice<FileMaintenanceJobType>* job_type_;
    wxWindow* add_button_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client

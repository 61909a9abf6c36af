#include "client/gui/manage/network/ReviewNetworkJobs.h"

#include <fmt/format.h>

#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

using QueuedJob = std::pair<JobStatus, NetworkJobPtr>;

ListRow GetRow(const QueuedJob& queued) {
    const auto& [position, job] = queued;
    const NetworkJobStatus status = job->GetStatus();
    return {{std::string(job_status_str_lookup[position]), position},
            job->GetDisplayURL(),
            status.text,
            {fmt::format("{}/s", ToHumanBytes(status.speed)), status.speed},
            {ConvertValueRangeToBytes(status.bytes_read, status.bytes_to_read),
             std::pair(status.bytes_read, status.bytes_to_read)}};
}

}  // namespace

ReviewNetworkJobs::ReviewNetworkJobs(wxWindow* parent, GUIContext& context) : ReviewPanel(parent) {
    auto* panel = new BetterListCtrlPanel(this);
    auto* list = panel->MakeList<QueuedJob, &QueuedJob::second>(list_layout::network_jobs_review, GetRow);
    auto refresh = [list, &context] { list->SetData(context.network_engine().GetJobsSnapshot()); };
    panel->AddButton("refresh snapshot", refresh);
    refresh();
    SetSizer(Column({Grow(panel)}));
}

}  // namespace tarvel::client

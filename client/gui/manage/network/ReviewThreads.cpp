#include "client/gui/manage/network/ReviewThreads.h"

#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "foundation/runtime/TarvelController.h"

namespace tarvel::client {

namespace {

struct ThreadRow {
    size_t number;  // threads may share a name
    const char* kind;
    ThreadSummary summary;
};

std::vector<ThreadRow> GetRows(const ThreadsSnapshot& snapshot) {
    std::vector<ThreadRow> rows;
    auto add = [&](const char* kind, const std::vector<ThreadSummary>& threads) {
        for (const ThreadSummary& summary : threads) rows.push_back({rows.size(), kind, summary});
    };
    add("daemon", snapshot.daemons);
    add("worker", snapshot.workers);
    add("long-running worker", snapshot.long_running_workers);
    add("job scheduler", {snapshot.slow_scheduler, snapshot.fast_scheduler});
    return rows;
}

}  // namespace

ReviewThreads::ReviewThreads(wxWindow* parent, const TarvelController& controller) : ReviewPanel(parent) {
    auto* panel = new BetterListCtrlPanel(this);
    auto* list = panel->MakeList<ThreadRow, &ThreadRow::number>(list_layout::threads_review, [](const ThreadRow& row) {
        return ListRow{row.summary.name, row.kind, row.summary.job};
    });
    auto refresh = [list, &controller] { list->SetData(GetRows(controller.GetThreadsSnapshot())); };
    panel->AddButton("refresh snapshot", refresh);
    refresh();
    SetSizer(Column({Grow(panel)}));
}

}  // namespace tarvel::client

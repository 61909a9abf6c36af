#pragma once

#include <exception>
#include <functional>
#include <string>
#include <vector>

#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// A manage panel whose commit may take long, because it asks a server or deletes much. The commit runs on a worker
// while the panel is disabled; the dialog closes when it has succeeded, and stays open when it has failed.
class BackgroundCommitPanel : public ManagePanel {
public:
    using ManagePanel::ManagePanel;

    void CommitChanges() final;

protected:
    virtual std::function<void()> PrepareCommit() = 0;  // returns the worker's function, or vetoes

    bool IsCommitting() const { return state_ == State::COMMITTING; }

    WindowTasks tasks_{this};

private:
    enum class State { EDITING, COMMITTING, COMMITTED };

    void ShowCommitError(std::exception_ptr error);

    State state_ = State::EDITING;
};

// What the panels of services ask before they take some out of their list, and again before they commit that. Each line
// names one service. The second vetoes unless the answer is yes.
bool ConfirmServiceDeletion(wxWindow* parent, const std::vector<std::string>& lines);
void CheckServicesMayBeDeleted(wxWindow* parent, const std::vector<std::string>& names);

}  // namespace tarvel::client

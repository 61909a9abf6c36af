#pragma once

#include <vector>

#include <wx/weakref.h>

#include "client/gui/widgets/dialogs/PopupMessage.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// The popup of an important job, inside a modal dialog. It hides the client's other frames while the job runs, and
// closes its dialog when the job is done; the job key then goes on as an ordinary popup.
class PopupMessageDialogPanel : public ReviewPanel, private PopupMessage::Manager {
public:
    PopupMessageDialogPanel(wxWindow* dialog, GUIContext& context, JobKeyPtr job_key);

    void TryToClose() override;
    void CleanBeforeDestroy() override;

private:
    void Dismiss(PopupMessage*) override {}
    void MakeSureEverythingFits() override;
    void REPEATINGUpdate();

    GUIContext& context_;
    const JobKeyPtr job_key_;
    PopupMessage* popup_;
    std::vector<wxWeakRef<wxWindow>> hidden_windows_;
    bool question_is_open_ = false;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client

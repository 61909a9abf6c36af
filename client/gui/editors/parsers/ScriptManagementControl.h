#pragma once

#include "client/core/jobs/JobKey.h"
#include "client/gui/widgets/controls/Containers.h"

namespace tarvel::client {

class BetterStaticText;
class Gauge;
class GUIContext;

// Shows the progress of a file lookup script, offers the URLs that it visited, and cancels it. GUI thread only.
class ScriptManagementControl : public StaticBox {
public:
    ScriptManagementControl(wxWindow* parent, GUIContext& context);

    void SetJobKey(JobKeyPtr job_key);  // null resets the control

private:
    void ShowJob();
    void ShowLinksMenu();

    GUIContext& context_;
    JobKeyPtr job_key_;
    BetterStaticText* status_;
    Gauge* gauge_;
    wxWindow* link_button_;
    wxWindow* cancel_button_;
};

}  // namespace tarvel::client

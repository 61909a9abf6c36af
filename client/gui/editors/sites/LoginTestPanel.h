#pragma once

#include "client/gui/editors/sites/LoginTestRun.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterStaticText;
class NetworkJobControl;

// Shows what one step of a login test sent and got, without its passwords.
class ReviewTestResultPanel : public ReviewPanel {
public:
    ReviewTestResultPanel(wxWindow* parent, GUIContext& context, const LoginStepTestResult& result,
                          const CredentialMask& mask);
};

// Shows each job of a worker in the control for as long as it runs. `post` belongs to the control's window.
NetworkJobPresentationContextFactory GenerateTestNetworkJobPresentationContextFactory(WindowTasks::Poster post,
                                                                                      NetworkJobControl* job_control);

// The "testing" box of the login script editor: runs the script against a real site and lists the steps. Destroying it
// cancels the test. GUI thread only.
class LoginTestPanel : public StaticBox {
public:
    // `get_script` may veto.
    LoginTestPanel(wxWindow* parent, GUIContext& context, std::function<LoginScriptPtr()> get_script);
    ~LoginTestPanel() override;

    bool IsTesting() const { return job_key_ != nullptr; }

private:
    struct StepResult {
        LoginStepTestResult result;
        CredentialMask mask;
    };
    using StepResultPtr = std::shared_ptr<const StepResult>;

    void AskAndRun();
    void Run(const LoginScriptPtr& script);

    GUIContext& context_;
    const std::function<LoginScriptPtr()> get_script_;
    std::string domain_;  // these two are proposed again for the next run
    LoginCredentials credentials_;
    std::shared_ptr<JobKey> job_key_;  // null unless a test runs

    wxWindow* run_button_;
    NetworkJobControl* job_control_;
    SaneListCtrl<StepResultPtr>* results_;
    BetterStaticText* outcome_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client

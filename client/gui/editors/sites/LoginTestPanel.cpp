#include "client/gui/editors/sites/LoginTestPanel.h"

#include "client/core/jobs/JobKey.h"
#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/editors/sites/LoginQuestions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

ReviewTestResultPanel::ReviewTestResultPanel(wxWindow* parent, GUIContext& context, const LoginStepTestResult& result,
                                             const CredentialMask& mask)
    : ReviewPanel(parent) {
    const auto line = [&](std::string_view text) { return new TextCtrl(this, mask.Apply(text), wxTE_READONLY); };
    const auto box = [&](std::string_view masked_text, int rows) {
        return Grow(new SaneMultilineTextCtrl(this, CutForDisplay(masked_text), wxTE_READONLY, {64, rows}));
    };
    const bool has_body = result.body && !result.body->empty();
    const auto copy_data = [&context, text = result.downloaded_text] {
        context.publisher().pub(topic::clipboard, text);
    };
    // The text is masked before the final cut, which could leave half of a password.
    const std::string data = mask.Apply(CutToCodePoints(result.downloaded_text, 16 * 1024));

    SetSizer(Column({Grow(WrapInGrid(
        this, {
                  {"name: ", new BetterStaticText(this, result.name)},
                  {"url: ", line(result.url)},
                  {"body (if set): ", has_body ? box(mask.Apply(*result.body), 3) : nullptr},
                  {"data: ", box(CutToCodePoints(data, 1024), 8)},
                  {"copy data: ", Row({new BetterBitmapButton(this, GlobalBMPs::copy, copy_data,
                                                              "Copy the current example data to the clipboard.")})},
                  {"new temp vars: ", box(mask.Apply(JoinTexts(result.new_temp_variables, "\n")), 6)},
                  {"new cookies: ", box(mask.Apply(JoinTexts(result.new_cookies, "\n")), 6)},
                  {"result: ", WrappedText(this, CutToCodePoints(mask.Apply(result.result), 1024))},
              }))}));
}

NetworkJobPresentationContextFactory GenerateTestNetworkJobPresentationContextFactory(WindowTasks::Poster post,
                                                                                      NetworkJobControl* job_control) {
    return [post, job_control](const std::shared_ptr<NetworkJob>& job) {
        return NetworkJobPresentationContext(
            [&] { post([job_control, job] { job_control->SetNetworkJob(job); }); },
            [post, job_control] { post([job_control] { job_control->ClearNetworkJob(); }); });
    };
}

LoginTestPanel::LoginTestPanel(wxWindow* parent, GUIContext& context, std::function<LoginScriptPtr()> get_script)
    : StaticBox(parent, "testing"), context_(context), get_script_(std::move(get_script)) {
    run_button_ = new BetterButton(this, "run test", [this] { AskAndRun(); });
    job_control_ = new NetworkJobControl(this, context);

    auto* panel = new BetterListCtrlPanel(this);
    results_ =
        new SaneListCtrl<StepResultPtr>(panel, list_layout::test_login_script_results, [](const StepResultPtr& step) {
            return ListRow{step->result.name, step->mask.Apply(step->result.url),
                           step->mask.Apply(step->result.result)};
        });
    panel->SetListCtrl(results_);
    panel->AddEditButton(
        [this] {
            const auto alive = tasks_.token();
            for (const StepResultPtr& step : results_->GetSelected()) {
                if (alive.expired()) break;
                ShowInFrameOrDialog<ReviewTestResultPanel>(this, "login test result", context_, step->result,
                                                           step->mask);
            }
        },
        "review");
    outcome_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);

    Add({run_button_, job_control_, Grow(panel), outcome_});
}

LoginTestPanel::~LoginTestPanel() {
    if (!job_key_) return;
    job_key_->Cancel();
    job_control_->Cancel();
}

void LoginTestPanel::AskAndRun() {
    if (IsTesting()) return ShowMessageBox(this, "Currently testing already! Please cancel current job!");

    LoginScriptPtr script;
    try {
        script = get_script_();
    } catch (const VetoException&) {
        return;
    }

    const std::vector<std::string> examples = script->GetExampleDomains();
    if (domain_.empty() && !examples.empty()) domain_ = std::ranges::min(examples);
    const auto domain = EnterText(this, "edit the domain", {.default_text = domain_});
    if (!domain) return;
    domain_ = Trim(*domain);

    auto credentials = AskForCredentials(this, *script, credentials_);
    if (!credentials) return;
    credentials_ = std::move(*credentials);
    Run(script);
}

void LoginTestPanel::Run(const LoginScriptPtr& script) {
    results_->DeleteDatas(results_->GetData());
    outcome_->SetText("");
    job_key_ = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});

    const CredentialMask mask(*script, credentials_);
    const WindowTasks::Poster post = tasks_.GetPoster();
    const LoginObservers observers{
        .presentation_context_factory = GenerateTestNetworkJobPresentationContextFactory(post, job_control_),
        .test_result_callable =
            [post, mask, list = results_](const LoginStepTestResult& result) {
                post([list, step = std::make_shared<const StepResult>(StepResult{result, mask})] {
                    list->AddData(step);
                });
            },
        .job_key = job_key_,
    };

    tasks_.Run(
        "login script test",
        [&engine = context_.network_engine(), script, domain = domain_, credentials = credentials_, observers, mask] {
            return mask.Apply(RunIsolatedLoginTest(engine, *script, domain, credentials, observers));
        },
        [this](const std::string& outcome) {
            outcome_->SetText(RemoveNewlines(outcome));
            ShowMessageBox(this, outcome);
        },
        {.disable = {run_button_}, .finally = [this] { job_key_.reset(); }});
}

}  // namespace tarvel::client

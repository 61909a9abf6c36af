#include "client/gui/editors/sites/EditLoginScriptPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/sites/EditLoginStepPanel.h"
#include "client/gui/editors/sites/LoginCredentialPanels.h"
#include "client/gui/editors/sites/LoginQuestions.h"
#include "client/gui/editors/sites/LoginTestPanel.h"
#include "client/gui/editors/strings/StringMatchToStringMatchDictControl.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

EditLoginScriptPanel::EditLoginScriptPanel(wxWindow* parent, GUIContext& context, const LoginScriptDomain& script)
    : EditPanel(parent),
      key_(script.GetLoginScriptKey()),
      initial_definitions_(ToPointers(script.GetCredentialDefinitions())),
      initial_cookies_(script.GetRequiredCookiesInfo()),
      initial_domains_(script.GetExampleDomainsInfo()) {
    name_ = new TextCtrl(this, script.GetName());
    wxWindow* credentials_box = MakeCredentialsBox();
    wxWindow* steps_box = MakeStepsBox(context, script);

    auto* cookies_box = new StaticBox(this, "cookies required to consider session logged in");
    cookies_ = new StringMatchToStringMatchDictControl(cookies_box, initial_cookies_, 4, "cookie name");
    cookies_box->Add(Grow(cookies_));

    wxWindow* domains_box = MakeDomainsBox();
    test_panel_ = new LoginTestPanel(this, context, [this] { return GetValue(); });

    // Four boxes in one column would not fit a small display.
    SetSizer(Column({
        HelpPageRow(this, "login scripts", "login scripts", "downloader_login.html"),
        Grow(Row({
            Grow(Column(
                {WrapInGrid(this, {{"name: ", name_}}), Grow(credentials_box), Grow(steps_box), Grow(cookies_box)})),
            Grow(Column({Grow(domains_box), Grow(test_panel_)})),
        })),
    }));
    SetFocusLater(name_);
}

wxWindow* EditLoginScriptPanel::MakeCredentialsBox() {
    auto* box = new StaticBox(this, "credential definitions");
    auto* panel = new BetterListCtrlPanel(box);
    definitions_ =
        panel->MakeList<DefinitionPtr>(list_layout::credential_definitions, [](const DefinitionPtr& definition) {
            return ListRow{definition->GetName(), credential_type_str_lookup[definition->GetType()],
                           definition->GetStringMatch().ToString()};
        });
    definitions_->UseSimpleDelete();
    definitions_->SetData(initial_definitions_);

    panel->AddButton("add", [this] {
        if (const DefinitionPtr added = EditDefinition(nullptr)) {
            definitions_->AddData(added);
            definitions_->Sort();
        }
    });
    panel->AddEditButton([this] {
        definitions_->EditSelected([this](const DefinitionPtr& definition) { return EditDefinition(definition); });
    });
    panel->AddDeleteButton();
    box->Add(Grow(panel));
    return box;
}

wxWindow* EditLoginScriptPanel::MakeStepsBox(GUIContext& context, const LoginScriptDomain& script) {
    auto* box = new StaticBox(this, "login steps");
    const auto edit = [this, &context](const LoginStep& step) {
        return EditInDialog<EditLoginStepPanel>(this, "edit login step", context, step);
    };
    steps_ = new QueueListBox<LoginStep>(box, 5, &LoginStep::GetName, [edit] { return edit(LoginStep()); }, edit);
    steps_->AddDatas(script.GetLoginSteps());
    box->Add(Grow(steps_));
    return box;
}

wxWindow* EditLoginScriptPanel::MakeDomainsBox() {
    auto* box = new StaticBox(this, "example domains");
    auto* panel = new BetterListCtrlPanel(box);
    domains_ = panel->MakeList<LoginExampleDomain, &LoginExampleDomain::domain>(
        list_layout::example_domains_info, [](const LoginExampleDomain& example) {
            return ListRow{example.domain, login_access_type_str_lookup[example.access_type], example.access_text};
        });
    domains_->UseSimpleDelete();
    domains_->SetData(initial_domains_);

    panel->AddButton("add", [this] {
        const LoginExampleDomain proposal{"example.com", LOGIN_ACCESS_TYPE_NSFW,
                                          login_access_type_default_description_lookup[LOGIN_ACCESS_TYPE_NSFW]};
        if (const auto added = EditDomain(proposal, true)) {
            domains_->AddData(*added);
            domains_->Sort();
        }
    });
    panel->AddEditButton([this] {
        domains_->EditSelected([this](const LoginExampleDomain& example) { return EditDomain(example, false); });
    });
    panel->AddDeleteButton();
    box->Add(Grow(panel));
    return box;
}

EditLoginScriptPanel::DefinitionPtr EditLoginScriptPanel::EditDefinition(const DefinitionPtr& definition) {
    auto edited = EditInDialog<EditLoginCredentialDefinitionPanel>(
        this, NestedTitle("edit credential definition"), definition ? *definition : LoginCredentialDefinition());
    if (!edited) return nullptr;
    edited->SetNonDupeName(definitions_->GetNames(definition));
    return std::make_shared<const LoginCredentialDefinition>(std::move(*edited));
}

std::optional<LoginExampleDomain> EditLoginScriptPanel::EditDomain(const LoginExampleDomain& example, bool is_new) {
    const auto entered = EnterText(this, "edit the domain", {.default_text = example.domain});
    if (!entered) return std::nullopt;
    const std::string domain = GetEnteredDomain(*entered);
    if ((is_new || domain != example.domain) && domains_->HasData({domain})) {
        ShowMessageBox(this, "That domain already exists!");
        return std::nullopt;
    }
    return AskForAccess(this, domain, example);
}

LoginScriptPtr EditLoginScriptPanel::ReadControls() const {
    return std::make_shared<const LoginScriptDomain>(
        name_->GetText(),
        LoginScriptDomain::Fields{
            .login_script_key = key_,
            .required_cookies = KeepOrderIfUnchanged(initial_cookies_, cookies_->GetValue()),
            .credential_definitions = ToValues(KeepOrderIfUnchanged(initial_definitions_, definitions_->GetData())),
            .login_steps = steps_->GetValue(),
            .example_domains = KeepOrderIfUnchanged(initial_domains_, domains_->GetData()),
        });
}

LoginScriptPtr EditLoginScriptPanel::GetValue() {
    if (test_panel_->IsTesting()) throw VetoException("Currently testing! Please cancel it first!");

    LoginScriptPtr script = ReadControls();
    std::string problem;
    try {
        script->CheckIsValid();
        return script;
    } catch (const ValidationException& error) {
        problem = error.what();
    }
    const std::string question = fmt::format(
        "There is a problem with this script. The reason is:\n\n{}\n\n"
        "Do you want to proceed with this invalid script, or go back and fix it?",
        problem);
    if (!Confirm(this, question, {.yes_label = "ok as invalid", .no_label = "go back"}))
        throw VetoException("The ok event has been cancelled!");
    return script;
}

}  // namespace tarvel::client

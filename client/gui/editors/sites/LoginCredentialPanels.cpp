#include "client/gui/editors/sites/LoginCredentialPanels.h"

#include <fmt/format.h>

#include "client/gui/editors/strings/StringButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

std::optional<std::string> FindProblem(const LoginCredentialDefinition& definition, const std::string& value) {
    try {
        definition.Test(value);
        return std::nullopt;
    } catch (const ValidationException& error) {
        return error.what();
    }
}

void ShowStatus(BetterStaticText* status, const LoginCredentialDefinition& definition, const std::string& value) {
    const auto problem = value.empty() ? definition.GetStringMatch().ToString() : FindProblem(definition, value);
    SetTextColour(status, problem ? Colour{127, 0, 0} : Colour{0, 127, 0});
    status->SetText(problem.value_or("looks good ✓"));
}

}  // namespace

EditLoginCredentialsPanel::EditLoginCredentialsPanel(wxWindow* parent,
                                                     std::vector<LoginCredentialDefinition> definitions,
                                                     const LoginCredentials& credentials)
    : EditPanel(parent) {
    StableSort(definitions, [](const auto& a, const auto& b) { return !a.ShouldHide() && b.ShouldHide(); });

    std::vector<GridRow> rows;
    for (const LoginCredentialDefinition& definition : definitions) {
        const auto found = credentials.find(definition.GetName());
        auto* field = new TextCtrl(this, found == credentials.end() ? "" : found->second,
                                   definition.ShouldHide() ? wxTE_PASSWORD : 0);
        auto* status = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
        SetMinSizeInCharacters(field, 28);
        status->SetMinSize({ConvertTextToPixelWidth(status, 40), -1});

        const auto update = [=] { ShowStatus(status, definition, field->GetText()); };
        field->OnChange(update);
        field->OnEnter([this] { OKParent(); });
        update();

        rows.push_back(
            {fmt::format("{}: ", definition.GetName()), Row({field, {status, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}})});
        fields_.emplace_back(definition, field);
    }
    SetSizer(Column({WrapInGrid(this, rows)}));
    if (!fields_.empty()) SetFocusLater(fields_.front().second);
}

bool EditLoginCredentialsPanel::CanOK() {
    std::vector<std::string> problems;
    for (const auto& [definition, field] : fields_) {
        const std::string value = field->GetText();
        if (value.empty()) {
            problems.push_back(fmt::format("Value for {} is blank!", definition.GetName()));
        } else if (const auto problem = FindProblem(definition, value)) {
            problems.push_back(fmt::format("For {}: {}", definition.GetName(), *problem));
        }
    }
    return problems.empty() || Confirm(this, fmt::format("These values are invalid--are you sure this is ok?\n\n{}",
                                                         JoinTexts(problems, "\n")));
}

LoginCredentials EditLoginCredentialsPanel::GetValue() {
    LoginCredentials credentials;
    for (const auto& [definition, field] : fields_) credentials[definition.GetName()] = field->GetText();
    return credentials;
}

EditLoginCredentialDefinitionPanel::EditLoginCredentialDefinitionPanel(wxWindow* parent,
                                                                       const LoginCredentialDefinition& definition)
    : EditPanel(parent) {
    name_ = new TextCtrl(this, definition.GetName());
    SetMinSizeInCharacters(name_, 32);
    type_ = new BetterChoice<CredentialType>(this);
    for (const auto& [type, label] : credential_type_str_lookup) type_->Append(label, type);
    type_->SetValue(definition.GetType());
    match_ = new StringMatchButton(this, definition.GetStringMatch());

    SetSizer(Column({WrapInGrid(this, {{"name: ", name_}, {"input type: ", type_}, {"permitted input: ", match_}})}));
    SetFocusLater(name_);
}

LoginCredentialDefinition EditLoginCredentialDefinitionPanel::GetValue() {
    return LoginCredentialDefinition(name_->GetText(), type_->GetValue(), match_->GetValue());
}

}  // namespace tarvel::client

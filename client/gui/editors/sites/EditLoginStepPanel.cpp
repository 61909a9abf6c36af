#include "client/gui/editors/sites/EditLoginStepPanel.h"

#include "client/gui/editors/parsers/EditContentParsersPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/strings/StringMatchToStringMatchDictControl.h"
#include "client/gui/editors/strings/StringToStringDictControl.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

namespace {

BetterChoice<std::string>* NewTextChoice(wxWindow* parent, std::initializer_list<const char*> texts,
                                         const std::string& value) {
    auto* choice = new BetterChoice<std::string>(parent);
    for (const char* text : texts) choice->Append(text, text);
    choice->SetValue(value);
    return choice;
}

// The control's parent is a new box with this title.
StringToStringDictControl* NewDictInBox(wxWindow* parent, std::string_view title, const TextMap& map,
                                        std::string key_name, std::string value_name) {
    auto* box = new StaticBox(parent, title);
    auto* control = new StringToStringDictControl(
        box, map, {.min_height = 4, .key_name = std::move(key_name), .value_name = std::move(value_name)});
    box->Add(Grow(control));
    return control;
}

}  // namespace

EditLoginStepPanel::EditLoginStepPanel(wxWindow* parent, GUIContext& context, const LoginStep& step)
    : EditPanel(parent), initial_cookies_(std::get<4>(step.ToTuple()).required_cookies) {
    const auto& [scheme, method, subdomain, path, variables] = step.ToTuple();

    name_ = new TextCtrl(this, step.GetName());
    scheme_ = NewTextChoice(this, {"http", "https"}, scheme);
    method_ = NewTextChoice(this, {"GET", "POST"}, method);
    subdomain_ = new NoneableTextCtrl(this, "", "none", subdomain);
    path_ = new TextCtrl(this, path);
    wxSizer* address = WrapInGrid(this, {
                                            {"name: ", name_},
                                            {"scheme: ", scheme_},
                                            {"method: ", method_},
                                            {"subdomain (replaces www, if present): ", subdomain_},
                                            {"path: ", path_},
                                        });

    credentials_ =
        NewDictInBox(this, "credentials to send", variables.required_credentials, "credential name", "parameter name");
    static_args_ = NewDictInBox(this, "static variables to send", variables.static_args, "parameter name", "value");
    temp_args_ =
        NewDictInBox(this, "temporary variables to send", variables.temp_args, "temp variable name", "parameter name");

    auto* cookies_box = new StaticBox(this, "cookies required to consider step successful");
    cookies_ = new StringMatchToStringMatchDictControl(cookies_box, initial_cookies_, 4, "cookie name");
    cookies_box->Add(Grow(cookies_));

    content_parsers_ = new EditContentParsersPanel(this, context, [] { return TestContext(); },
                                                   {CONTENT_TYPE_VARIABLE, CONTENT_TYPE_VETO});
    content_parsers_->AddDatas(variables.content_parsers);

    SetSizer(Row({
        Grow(Column({address, Grow(credentials_->GetParent()), Grow(static_args_->GetParent())})),
        Grow(Column({Grow(temp_args_->GetParent()), Grow(cookies_box), Grow(content_parsers_)})),
    }));
    SetFocusLater(name_);
}

LoginStep EditLoginStepPanel::GetValue() {
    std::optional<std::string> subdomain = subdomain_->GetValue();
    if (subdomain && subdomain->empty()) subdomain.reset();

    LoginStep step(name_->GetText(), scheme_->GetValue(), method_->GetValue(), subdomain, path_->GetText());
    step.SetComplicatedVariables({
        .required_credentials = credentials_->GetValue(),
        .static_args = static_args_->GetValue(),
        .temp_args = temp_args_->GetValue(),
        .required_cookies = KeepOrderIfUnchanged(initial_cookies_, cookies_->GetValue()),
        .content_parsers = content_parsers_->GetData(),
    });
    return step;
}

}  // namespace tarvel::client

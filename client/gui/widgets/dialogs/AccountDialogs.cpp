#include "client/gui/widgets/dialogs/AccountDialogs.h"

#include <fmt/format.h>

#include "client/downloader/seeds/ImportContext.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/dialogs/ShowKeys.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

using LifetimeChoice = BetterChoice<std::optional<int64_t>>;

LifetimeChoice* MakeLifetimeChoice(wxWindow* parent, std::string_view selected, bool with_unlimited = true) {
    auto* choice = new LifetimeChoice(parent);
    for (const auto& [label, seconds] : lifetimes) {
        if (seconds || with_unlimited) choice->Append(label, seconds);
        if (label == selected) choice->SetValue(seconds);
    }
    return choice;
}

}  // namespace

DialogGenerateNewAccounts::DialogGenerateNewAccounts(wxWindow* parent, GUIContext& context,
                                                     const ServiceKey& service_key)
    : Dialog(parent, "configure new accounts"), context_(context), server_(GetImportContext(), service_key) {
    num_ = new SpinCtrl(this, 1, 10000, 1);
    account_type_ = new BetterChoice<Bytes>(this);
    account_type_->AllowNarrow(24);
    SetMinSizeInCharacters(account_type_, 24);
    lifetime_ = MakeLifetimeChoice(this, "one year");
    wxButton* ok = NewDialogButton(this, wxID_OK, "OK");
    ok->Disable();
    ok->SetDefault();  // for Enter in the number
    account_type_->OnChange([ok] { ok->Enable(); });
    SetContent(Column({Row({new BetterStaticText(this, "generate"), num_, Grow(account_type_),
                            new BetterStaticText(this, "accounts, to expire in"), lifetime_}),
                       ButtonRow({ok, NewDialogButton(this, wxID_CANCEL, "Cancel")})}));

    tasks_.Run(
        "fetch account types", [server = server_] { return server.GetAccountTypes(); },
        [this, ok](const ServerAdministration::AccountTypes& types) {
            for (const auto& type : types) account_type_->Append(type->GetTitle(), type->GetAccountTypeKey());
            // A quick OK must make neither administrators nor moderators of guests.
            const auto guest = std::ranges::find_if(types, [](const auto& type) {
                constexpr ContentType moderated[] = {CONTENT_TYPE_FILES, CONTENT_TYPE_MAPPINGS,
                                                     CONTENT_TYPE_TAG_PARENTS, CONTENT_TYPE_TAG_SIBLINGS};
                return !type->HasPermission(CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_CREATE) &&
                       std::ranges::none_of(moderated, [&](ContentType content) {
                           return type->HasPermission(content, PERMISSION_ACTION_OVERRULE);
                       });
            });
            if (guest == types.end()) {
                account_type_->SetSelection(wxNOT_FOUND);
                return account_type_->SetFocus();
            }
            account_type_->SetValue((*guest)->GetAccountTypeKey());
            ok->Enable();
        },
        {.on_error = [this](std::exception_ptr error) {
            ShowException(error);
            TryEndModal(wxID_CANCEL);
        }});
}

bool DialogGenerateNewAccounts::ReadyToClose(int value) {
    if (value != wxID_OK) return true;
    if (account_type_->GetSelection() == wxNOT_FOUND) return false;
    const Bytes account_type_key = account_type_->GetValue();
    std::optional<int64_t> expires = lifetime_->GetValue();
    if (expires) *expires += GetNow();
    context_.workers().CallToThread("fetch registration keys", [=, server = server_, num = num_->GetValue()] {
        ShowKeys::Post(ShowKeys::Kind::REGISTRATION, server.GetRegistrationKeys(num, account_type_key, expires));
    });
    return true;
}

DialogModifyAccounts::DialogModifyAccounts(wxWindow* parent, const ServiceKey& service_key,
                                           const std::vector<Bytes>& account_keys)
    : Dialog(parent, "modify account") {
    const ServerAdministration server(GetImportContext(), service_key);
    auto make_button = [](wxWindow* box, std::string_view label) { return new BetterButton(box, label, [] {}); };

    auto* info_box = new StaticBox(this, "account info");
    auto* info = new SaneMultilineTextCtrl(info_box, "loading…", wxTE_READONLY, {48, 6});
    info_box->Add(Grow(info));

    auto* types_box = new StaticBox(this, "account types");
    auto* types = new BetterChoice<Bytes>(types_box);
    types->AllowNarrow(32);
    types_box->Add(Row({Grow(types), make_button(types_box, "OK")}));

    auto* expiry_box = new StaticBox(this, "change expiration");
    auto make_expiry_row = [&](bool with_unlimited) {
        return Row(
            {Grow(MakeLifetimeChoice(expiry_box, "three months", with_unlimited)), make_button(expiry_box, "OK")});
    };
    expiry_box->Add(WrapInGrid(
        expiry_box, {{"add to expires: ", make_expiry_row(false)}, {"set expires to: ", make_expiry_row(true)}}));

    auto* bans_box = new StaticBox(this, "bans");
    bans_box->Add({make_button(bans_box, "ban user"),
                   make_button(bans_box, "ban user and delete every contribution they have ever made")});
    for (StaticBox* box : {types_box, expiry_box, bans_box}) box->Disable();

    wxButton* exit = NewDialogButton(this, wxID_CANCEL, "Exit");
    SetContent(Column({Grow(info_box),
                       {WithColour(new BetterStaticText(this, "this does not work yet!"), COLOUR_RED), FLAGS_CENTER},
                       types_box,
                       expiry_box,
                       bans_box,
                       ButtonRow({exit})}));
    SetFocusLater(exit);

    if (account_keys.size() == 1) {
        tasks_.Run(
            "fetch account info", [server, key = account_keys[0]] { return server.GetAccountInfoText(key); },
            [info](const std::string& text) { info->SetText(text); });
    } else {
        info->SetText(fmt::format("modifying {} accounts", ToHumanInt(std::ssize(account_keys))));
    }
    tasks_.Run(
        "fetch account types", [server] { return server.GetAccountTypes(); },
        [types](const ServerAdministration::AccountTypes& fetched) {
            for (const auto& type : fetched) types->Append(type->ToString(), type->GetAccountTypeKey());
        });
}

}  // namespace tarvel::client
